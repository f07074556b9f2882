/*
 * Makes a set of functions of user32 and kernel32 callable from JavaScript and hands them out as
 * one object. The first request starts the loading and later ones share its promise. Window
 * handles go in and out as integers of pointer size, and structures as buffers that the caller
 * lays out.
 */
import { openLibrary } from './library.ts'

let loaded: Promise<SystemCalls> | undefined

export type SystemCalls = Awaited<ReturnType<typeof load>>

/** The calls of Windows that neither Node nor the browser offers. */
export function systemCalls(): Promise<SystemCalls> {
  // Keeps the promise, not its result, so requests that come during the loading don't start a
  // second one. A failed loading is kept too.
  loaded ??= load()
  return loaded
}

async function load() {
  const { default: koffi } = await import('koffi')
  const call = openLibrary(koffi, 'user32.dll')
  const visitor = koffi.proto('__stdcall', null, 'int', ['intptr_t', 'intptr_t'])
  const calls = {
    drives: openLibrary(koffi, 'kernel32.dll')('GetLogicalDrives', 'uint32_t'),
    visitWindows: call('EnumWindows', 'int', koffi.pointer(visitor), 'intptr_t'),
    textOf: call('GetWindowTextW', 'int', 'intptr_t', 'void *', 'int'),
    exists: call('IsWindow', 'int', 'intptr_t'),
    isMinimized: call('IsIconic', 'int', 'intptr_t'),
    show: call('ShowWindowAsync', 'int', 'intptr_t', 'int'),
    foreground: call('GetForegroundWindow', 'intptr_t'),
    toForeground: call('SetForegroundWindow', 'int', 'intptr_t'),
    place: call('SetWindowPos', 'int', 'intptr_t', 'intptr_t', 'int', 'int', 'int', 'int', 'uint32_t'),
    value: call('GetWindowLongPtrW', 'intptr_t', 'intptr_t', 'int'),
    setValue: call('SetWindowLongPtrW', 'intptr_t', 'intptr_t', 'int', 'intptr_t'),
    flash: call('FlashWindowEx', 'int', 'void *'),
    post: call('PostMessageW', 'int', 'intptr_t', 'uint32_t', 'uintptr_t', 'intptr_t'),
    pointer: call('GetCursorPos', 'int', 'void *'),
    createIcon: call(
      'CreateIconFromResourceEx',
      'intptr_t',
      ...['void *', 'uint32_t', 'int', 'uint32_t', 'int', 'int', 'uint32_t'],
    ),
  }
  // This counts for the calling thread alone, so the tray's thread makes the same call for itself.
  try {
    // Else places are told as on a display without scaling.
    call('SetThreadDpiAwarenessContext', 'intptr_t', 'intptr_t')(-4)
  } catch {
    // Before Windows 10.
  }
  return calls
}
