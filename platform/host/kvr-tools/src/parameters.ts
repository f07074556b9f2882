import { z } from 'zod'

/** What a tool takes, by name. */
export type Parameters = Readonly<Record<string, Parameter>>

export interface Parameter {
  type: 'string' | 'integer' | 'number' | 'boolean' | 'array' | 'object'
  required?: boolean
  /** For the model. */
  description?: string
  enum?: readonly string[]
  /** The items of an array. */
  items?: Parameter
  /** The members of an object. */
  properties?: Parameters
}

export type ArgumentsOf<P extends Parameters> = {
  [K in keyof P as P[K] extends { required: true } ? K : never]: ValueOf<P[K]>
} & {
  [K in keyof P as P[K] extends { required: true } ? never : K]?: ValueOf<P[K]>
}

type ValueOf<P> = P extends { enum: readonly (infer E)[] }
  ? E
  : P extends { type: 'string' }
    ? string
    : P extends { type: 'integer' | 'number' }
      ? number
      : P extends { type: 'boolean' }
        ? boolean
        : P extends { items: infer I }
          ? ValueOf<I>[]
          : P extends { properties: infer M extends Parameters }
            ? ArgumentsOf<M>
            : unknown

export interface ObjectSchema extends Record<string, unknown> {
  type: 'object'
  properties: Record<string, unknown>
  required: string[]
  additionalProperties: false
}

/** The same as a JSON schema. Nothing beyond the named members is allowed. */
export function schemaOf(parameters: Parameters): ObjectSchema {
  return {
    type: 'object',
    properties: Object.fromEntries(Object.entries(parameters).map(([name, parameter]) => [name, member(parameter)])),
    required: Object.keys(parameters).filter((name) => parameters[name]!.required),
    additionalProperties: false,
  }
}

/** What is wrong with a call's arguments, in words for the model; nothing when they fit. */
export function argumentProblem(parameters: Parameters, input: unknown): string | undefined {
  const { error } = z.fromJSONSchema(schemaOf(parameters) as never).safeParse(input)
  return error && z.prettifyError(error)
}

function member({ required: _, items, properties, ...rest }: Parameter): Record<string, unknown> {
  if (properties) return { ...rest, ...schemaOf(properties) }
  return items ? { ...rest, items: member(items) } : rest
}
