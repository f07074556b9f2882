/** A value that is computed when its row loads: the source text of a JavaScript expression. */
export interface JsExpr {
  __jsExpr: string
}

export function isJsExpr(value: unknown): value is JsExpr {
  return isMap(value) && typeof value.__jsExpr === 'string' && Object.keys(value).length === 1
}

/** Rows are code that the user installed, so their expressions run as code too. */
export function evaluate(expression: string, variables: { process: unknown }): unknown {
  try {
    return new Function('process', `return (${expression})`)(variables.process)
  } catch (error) {
    throw new Error(`cannot evaluate ${expression}: ${error instanceof Error ? error.message : error}`, {
      cause: error,
    })
  }
}

/** A copy of a configuration in which every expression has become its value. */
export function evaluated(value: unknown): unknown {
  if (isJsExpr(value)) return evaluate(value.__jsExpr, { process })
  if (Array.isArray(value)) return value.map(evaluated)
  if (!isMap(value)) return value
  // There may be thousands of them, most of which hold only texts.
  const copy = { ...value }
  for (const key of Object.keys(copy)) if (typeof copy[key] === 'object') copy[key] = evaluated(copy[key])
  return copy
}

/** The expressions inside, and what could become one. */
export function expressionsIn(value: unknown, found: object[] = []): object[] {
  if (typeof value !== 'object' || value === null) return found
  if (Object.hasOwn(value, '__jsExpr')) found.push(value)
  else for (const inner of Object.values(value)) expressionsIn(inner, found)
  return found
}

function isMap(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
