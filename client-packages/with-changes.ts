/** A service of the page as one package shall find it. For the others it stays as it is. */
export function withChanges<T extends object>(service: T, changes: Partial<T>): T {
  return Object.assign(Object.create(service), changes)
}
