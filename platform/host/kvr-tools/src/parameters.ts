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
  /** The members of an object. There are others only where `additionalProperties` allows them. */
  properties?: Parameters
  additionalProperties?: boolean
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
  additionalProperties: boolean
}

/** The same as a JSON schema. */
export function schemaOf(parameters: Parameters, additionalProperties = false): ObjectSchema {
  return {
    type: 'object',
    properties: Object.fromEntries(
      Object.entries(parameters).map(([name, parameter]) => [name, schemaOfValue(parameter)]),
    ),
    required: Object.keys(parameters).filter((name) => parameters[name]!.required),
    additionalProperties,
  }
}

/** What is wrong with a call's arguments or answer, in words for the model; nothing when they fit. */
export function shapeProblem(schema: Record<string, unknown>, value: unknown): string | undefined {
  const { error } = z.fromJSONSchema(schema as never).safeParse(value)
  return error && z.prettifyError(error)
}

/** Those arguments of a call that are what they should be. */
export function fittingArguments(parameters: Parameters, input: unknown): Record<string, unknown> {
  const fits = ([name, value]: [string, unknown]) =>
    Object.hasOwn(parameters, name) && !shapeProblem(schemaOfValue(parameters[name]!), value)
  return Object.fromEntries(Object.entries(Object(input)).filter(fits))
}

/** One parameter, or the answer of a tool, as a JSON schema. */
export function schemaOfValue({ required: _, items, properties, ...rest }: Parameter): Record<string, unknown> {
  if (properties) return { ...rest, ...schemaOf(properties, rest.additionalProperties) }
  return items ? { ...rest, items: schemaOfValue(items) } : rest
}
