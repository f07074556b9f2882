import { smokeCurrentSystemProxy, smokeProxyRuntime } from './proxy-smoke.ts'

try {
  if (process.argv.includes('--system')) {
    await smokeCurrentSystemProxy()
    process.stdout.write('KVR_SYSTEM_PROXY_OK\n')
  } else {
    await smokeProxyRuntime()
    process.stdout.write('KVR_PROXY_RUNTIME_OK\n')
  }
} catch {
  // What failed may name the proxy's user and password.
  process.stderr.write(
    'System proxy smoke failed; check proxy availability and the selected fixed HTTP(S) configuration.\n',
  )
  process.exitCode = 1
}
