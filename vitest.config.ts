import path from 'node:path'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findBrowser } from '#platform/shell/browser/find.ts'

// Test files and the programs that they start load the same packages again and again.
process.env.NODE_COMPILE_CACHE ??= path.join(import.meta.dirname, 'node_modules/.cache/node')

// No test shares anything with other people's computers; those of the swarm do so with this one alone.
process.env.VANTREL_SWARM_DISABLE ??= '1'

const pageTests = '**/*.browser.test.{ts,tsx}'
const gpuTests = '**/*.gpu.test.ts'
/** The shell takes over the process that it runs in. */
const shellTests = 'platform/shell/**/*.test.ts'
const foreign = ['**/node_modules/**', 'dist/**']

/** Ends what would hang for ever. A machine that does many things at once is slow, not wrong. */
const patience = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: 'test/patience.ts',
}

/** WebGPU without a graphics card. */
const softwareGpu = [
  ...['--enable-unsafe-webgpu', '--enable-features=Vulkan'],
  ...['--use-vulkan=swiftshader', '--use-angle=swiftshader'],
]

/** What pages import. Vite would find it by itself, one by one, and load the tests that run anew each time. */
const pagePackages = [
  ...['preact', 'preact/jsx-runtime', 'preact/jsx-dev-runtime', 'effect', 'marked', 'convex/browser', 'convex/server'],
  ...['commands', 'dropcursor', 'history', 'inputrules', 'keymap', 'model', 'schema-list', 'state', 'view'].map(
    (part) => `prosemirror-${part}`,
  ),
  ...[
    'ciphers/aes',
    'ciphers/chacha',
    'curves/ed25519',
    'curves/nist',
    'post-quantum/ml-dsa',
    'post-quantum/ml-kem',
  ].map((part) => `@noble/${part}.js`),
  ...['blake3', 'hkdf', 'hmac', 'sha2', 'sha3'].map((part) => `@noble/hashes/${part}.js`),
]

const optimizeDeps = {
  include: pagePackages,
  // Vitest looks through all that it sends to the page, and most of `effect` is documentation.
  rolldownOptions: { output: { minify: { compress: false, mangle: false, codegen: true } } },
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patience,
          name: 'unit',
          isolate: false,
          setupFiles: ['test/patience.ts', 'test/shared-process.ts'],
          include: ['**/*.test.{ts,tsx}'],
          exclude: [...foreign, 'test/**', pageTests, gpuTests, shellTests],
        },
      },
      {
        test: {
          ...patience,
          name: 'shell',
          include: [shellTests],
          exclude: [pageTests, gpuTests],
        },
      },
      {
        optimizeDeps,
        oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
        test: {
          ...patience,
          name: 'page',
          sequence: { groupOrder: 1 },
          include: [pageTests],
          exclude: foreign,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? undefined } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // Pages whose browser has a graphics card: one that the processor stands in for.
        optimizeDeps,
        test: {
          ...patience,
          name: 'gpu',
          sequence: { groupOrder: 1 },
          include: [gpuTests],
          exclude: foreign,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? undefined, args: softwareGpu } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // The running program, as a person uses it.
        test: {
          ...patience,
          name: 'program',
          include: ['test/**/*.test.ts'],
          sequence: { groupOrder: 2 },
          server: { deps: { external: [/\/dist\/main\//] } }, // Node loads the built program by itself
          maxWorkers: 4, // each runs the main process and a browser
        },
      },
    ],
  },
})
