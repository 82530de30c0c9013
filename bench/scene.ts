/*
 * Measures how much of a page's thread a 3D scene takes. The page is built and served once, and
 * each figure then gets a browser of its own, since the flags differ and nothing should carry
 * over. The page offers its measurements as functions on a global object, which are called by name
 * from here. Typing comes last and is driven from outside, with real key presses.
 */
import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { build, type InlineConfig, preview } from 'vite'
import { findBrowser } from '#platform/shell/browser/find.ts'
import type { Figure } from './figure.ts'
import type { Compared } from './scene/figures.ts'

const built: InlineConfig = {
  configFile: false,
  root: path.join(import.meta.dirname, 'scene/page'),
  logLevel: 'error',
  build: { outDir: path.join(import.meta.dirname, '../dist/bench/scene'), emptyOutDir: true, target: 'esnext' },
  preview: {
    host: '127.0.0.1',
    // With these, the page's clock is finer than a tenth of a millisecond.
    headers: { 'cross-origin-opener-policy': 'same-origin', 'cross-origin-embedder-policy': 'require-corp' },
  },
}

/** WebGPU without a graphics card. Only what it takes of the page's thread says anything then. */
const softwareGpu = [
  ...['--enable-unsafe-webgpu', '--enable-features=Vulkan'],
  ...['--use-vulkan=swiftshader', '--use-angle=swiftshader'],
]

/**
 * The name is that of a function on the page's measures object, so the two have to change
 * together. The args are flags for the browser.
 */
const figures = [
  { name: 'step', what: 'A step of 4,096 entities', bare: 'their matrices', args: [] },
  { name: 'instances', what: '4,096 instances placed', bare: 'their matrices', args: [] },
  { name: 'canvas2d', what: '3D frame on the processor', bare: 'a cleared picture', args: [] },
  { name: 'webgpu', what: '3D frame for the graphics card', bare: 'the same draws', args: softwareGpu },
]

/** What the 3D engine takes of the page's thread. */
export async function measureScene(): Promise<Figure[]> {
  // The preview serves the folder that the build fills, so the build has to be finished first.
  await build(built)
  const server = await preview(built)
  const withPage = async <A>(args: string[], use: (page: Page) => Promise<A>): Promise<A> => {
    const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args })
    try {
      const page = await browser.newPage({ viewport: { width: 1100, height: 900 } })
      await page.goto(server.resolvedUrls?.local[0] ?? '')
      // The load event alone doesn't tell that the page's code has set up its measures.
      await page.waitForFunction('globalThis.measures')
      return await use(page)
    } finally {
      await browser.close()
    }
  }
  try {
    const measured: Figure[] = []
    for (const { name, what, bare, args } of figures) {
      const { value, reference } = await withPage(args, (page) => page.evaluate<Compared>(`measures.${name}()`))
      measured.push({ what, value, reference: { what: bare, value: reference } })
    }
    return [...measured, await withPage([], measureTyping)]
  } finally {
    await server.close()
  }
}

async function measureTyping(page: Page): Promise<Figure> {
  const type = async () => {
    // Each key is held for 50 ms, so 40 of them take at least two seconds.
    for (let key = 0; key < 40; key++) await page.keyboard.press('a', { delay: 50 })
    return page.evaluate<number>('measures.keyMs()')
  }
  await page.focus('#text')
  // Has to come before run, which starts the scene: nothing here stops it again until the browser
  // closes.
  const alone = await type()
  await page.evaluate('measures.run()')
  return { what: 'A key beside a 3D scene', value: await type(), reference: { what: 'without it', value: alone } }
}
