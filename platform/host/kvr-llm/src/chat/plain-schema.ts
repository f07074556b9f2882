type Schema = Record<string, unknown>

/** A schema in the words that every service knows. */
export function plainSchema({ type, description, enum: values, items, properties, required }: Schema): Schema {
  return {
    type,
    description,
    enum: values,
    items: items && plainSchema(items as Schema),
    properties:
      properties &&
      Object.fromEntries(Object.entries(properties as object).map(([name, schema]) => [name, plainSchema(schema)])),
    required,
  }
}
