import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['{src,platform,scripts,tests}/**/*.test.ts'],
          exclude: ['**/node_modules/**', '**/lib/**'],
          // The platform runs as built, in the one copy that the product loads too.
          server: { deps: { external: [/\/platform\/.*\/lib\//] } },
        },
      },
    ],
  },
})
