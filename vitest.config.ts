import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

const pageTests = '**/*.browser.test.{ts,tsx}'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules', 'dist', 'test/**', pageTests],
        },
      },
      {
        optimizeDeps: { include: ['preact/jsx-runtime', 'preact/jsx-dev-runtime', 'preact/hooks'] },
        oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
        test: {
          name: 'page',
          include: [pageTests],
          exclude: ['node_modules', 'dist'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: process.env.VX_BROWSER_PATH ?? '/usr/bin/chromium' },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: { name: 'program', include: ['test/**/*.test.ts'], testTimeout: 30_000 },
      },
    ],
  },
})
