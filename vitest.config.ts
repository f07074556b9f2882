import path from 'node:path'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

const exclude = ['**/node_modules/**', '**/lib/**']
// The platform runs as built, in the one copy that the product loads too.
const built = { deps: { external: [/\/platform\/.*\/lib\//] } }
/** They only end what hangs. Many tests start real programs, which take long on a small or busy machine. */
const limits = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: 'tests/patience.setup.ts',
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['{src,platform,scripts,tests}/**/*.test.ts'],
          exclude: [...exclude, '**/*.page.test.ts'],
          ...limits,
          server: built,
          env: {
            // What tests start shares it; Node's own choice is open to other users.
            NODE_COMPILE_CACHE: path.resolve('.cache/compiled'),
            // Programs say in the user's language what tests look for in English.
            LC_ALL: 'C.UTF-8',
            LANGUAGE: '',
            // Windows and notifications would come to the developer's own desktop. Tests that need one have their own.
            DISPLAY: '',
            WAYLAND_DISPLAY: '',
            DBUS_SESSION_BUS_ADDRESS: 'disabled:',
          },
        },
      },
      {
        test: {
          name: 'page',
          include: ['{src,client-packages,native-ui,platform}/**/*.page.test.{ts,tsx}'],
          exclude,
          ...limits,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: process.env.KVR_CHROMIUM ?? '/usr/bin/chromium' },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
