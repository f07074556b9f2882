export type NativeCall = (...args: any[]) => any

/** Makes the functions of a library of Windows callable. Threads get this function's text, so it uses nothing else. */
export function openLibrary(koffi: any, name: string) {
  const library = koffi.load(name)
  // Wine reads further up the stack than the arguments reach, where there may be none. Windows doesn't mind more of them.
  const room = Array(8).fill('intptr_t')
  const nothing = Array(8).fill(0)
  return (call: string, result: string, ...args: unknown[]): NativeCall => {
    const native = library.func('__stdcall', call, result, [...args, ...room])
    return (...given) => native(...given, ...nothing)
  }
}
