/*
 * Times the built game in a real browser and gives each result beside a reference figure. One game
 * server serves two browser launches, one for each way of drawing, and the measuring functions run
 * one after another in each, so they don't compete for the processor. Pages are opened through a
 * helper that injects a script before the game loads. That script puts `workOfFrames`,
 * `snapshots`, `keysToPictures`, `edit` and `firstPictureMs` on the page's global object, and the
 * code out here reaches them by name inside strings, which the type checker can't follow: renaming
 * one means changing both sides.
 */
import path from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { findBrowser } from '#platform/shell/browser/find.ts'
import { type GameServerPeer, startGameServer } from '#test/peers/game-server.ts'
import { applyWorldCommand } from '../renderer/worldwright/world/commands.ts'
import { createWorldState } from '../renderer/worldwright/world/create-world.ts'
import type { WorldSnapshot } from '../renderer/worldwright/world/model.ts'
import { worldStateToSnapshot } from '../renderer/worldwright/world/snapshot.ts'
import { type Figure, median } from './figure.ts'

const pieces = 400
/**
 * An even number, because `edit` presses `e` and `x` in turn: the last press, number 4999, is an
 * `x`, so the run doesn't end on a piece just placed.
 */
const edits = 5000
const framesMs = 4000
/**
 * One actor owns the world, has placed its 400 pieces and also places the ten that the server adds
 * later.
 */
const owner = { actorId: 'owner', actorName: 'Owner' }
/** WebGPU without a graphics card. What is measured is the work of the page, not the card's. */
const softwareGpu = [
  ...['--enable-unsafe-webgpu', '--enable-features=Vulkan'],
  ...['--use-vulkan=swiftshader', '--use-angle=swiftshader'],
]

/** The building game, in a world in which people have built a lot. */
export async function measureWorld(): Promise<Figure[]> {
  // Serves the game from `dist/renderer`, so that folder has to be built first, or old code is
  // measured.
  const server = await startGameServer({ pageFolder: path.join(import.meta.dirname, '../dist/renderer') })
  const ways = [
    { way: 'WebGPU', args: softwareGpu, measures: [measureTogether, measureBuilding] },
    { way: '2D canvas', args: [], measures: [measureTogether, measureBuilding, measureMemory] },
  ]
  const figures: Figure[] = []
  for (const { way, args, measures } of ways) {
    const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args })
    try {
      for (const measure of measures) {
        // The way of drawing is added to the name, as in "A frame of the game, 2D canvas", since
        // both browsers give figures that are otherwise named alike.
        for (const figure of await measure(browser, server)) figures.push({ ...figure, what: `${figure.what}, ${way}` })
      }
    } finally {
      await browser.close()
    }
  }
  await server.close()
  return figures
}

/** Four people in a world of the server. */
async function measureTogether(browser: Browser, server: GameServerPeer): Promise<Figure[]> {
  const empty = await join(browser, server, worldWith(0))
  // Gives one number for each frame of these four seconds: the milliseconds spent in its animation
  // callbacks, added up when several share a timestamp. Waiting between frames doesn't count.
  const alone = await empty.page.evaluate<number[]>(`workOfFrames(${framesMs})`)
  // Closed before the full world opens, so that the two pages never draw at the same time.
  await empty.page.close()

  const { page, worldId } = await join(browser, server, worldWith(pieces))
  // The other three have no page. They are bare sockets from this process, so their own drawing
  // can't slow the page that is measured.
  const others = ['ben', 'cleo', 'dan'].map((actorId) => {
    const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws/${worldId}`)
    const hello = {
      type: 'Hello',
      worldId,
      actorId,
      displayName: actorId,
      pubKey: `pub:${actorId}`,
      protocolVersion: 2,
    }
    socket.onopen = () => socket.send(JSON.stringify({ ...hello, capabilities: [] }))
    return socket
  })
  // The page's own player and the three sockets make four. Without this wait, frames could be
  // timed while people are still joining.
  await page.waitForFunction(`document.querySelector('.ww-name')?.innerText.includes('4 online')`)
  const works = await page.evaluate<number[]>(`workOfFrames(${framesMs})`)
  for (let piece = 0; piece < 10; piece++) {
    server.act(worldId, {
      kind: 'PlacePiece',
      pieceId: `late-${piece}`,
      pieceKind: 'beacon',
      x: piece,
      z: 9,
      rotY: 0,
      ...owner,
    })
    // Spreads the ten changes over about a second, and gives the last one time to arrive before
    // the times are read.
    await page.waitForTimeout(100)
  }
  // For each `SnapshotSync` message the page noted how long the game's listener took, and then how
  // long a bare `JSON.parse` of the same text took. The lists go back to the page's start, so
  // snapshots from joining count as well.
  const { taken, parsed } = await page.evaluate<{ taken: number[]; parsed: number[] }>('snapshots')
  for (const socket of others) socket.close()
  await page.close()
  const inEmpty = (value: number) => ({ what: 'an empty world', value })
  return [
    { what: 'A frame of the game', value: median(works), reference: inEmpty(median(alone)) },
    { what: 'The slowest of 20 frames', value: slowest(works), reference: inEmpty(slowest(alone)) },
    { what: 'A snapshot of a server', value: median(taken), reference: { what: 'JSON.parse', value: median(parsed) } },
  ]
}

/** Somebody alone, with worlds on their disk. */
async function measureBuilding(browser: Browser, server: GameServerPeer): Promise<Figure[]> {
  // The page first presses `x` twelve times to clear the place in front, then times 15 rounds from
  // pressing `e` to the painted frame. An `x` after each round frees the place again.
  const keyToPicture = async (saved: number) => {
    const { page, openedMs } = await open(browser, `${server.url}/?world=w0`, saved)
    const times = await page.evaluate<number[]>('keysToPictures(15)')
    await page.close()
    return { time: median(times), openedMs }
  }
  const one = await keyToPicture(1)
  const many = await keyToPicture(20)
  const blank = await browser.newPage()
  // Answers each request with one letter, so that what remains is the browser's own cost of
  // opening a page.
  await blank.route('**/*', (route) => route.fulfill({ contentType: 'text/html', body: 'x' }))
  await blank.goto(`${server.url}/`)
  // Counted from the start of the navigation, as `firstPictureMs` is, so the two can be compared.
  const blankMs = await blank.evaluate<number>(
    'new Promise((resolve) => requestAnimationFrame(() => resolve(performance.now())))',
  )
  await blank.close()
  return [
    { what: 'A placed piece, of 20 worlds', value: many.time, reference: { what: 'of one world', value: one.time } },
    { what: 'The game opens', value: one.openedMs, reference: { what: 'an empty page', value: blankMs } },
  ]
}

/**
 * Compares the heap before and after many edits. Placing and removing alternate, so growth shows
 * what the edits leave behind rather than a fuller world.
 */
async function measureMemory(browser: Browser, server: GameServerPeer): Promise<Figure[]> {
  const { page } = await open(browser, `${server.url}/?world=w0`, 1)
  const session = await page.context().newCDPSession(page)
  const usedMb = async () => {
    await session.send('HeapProfiler.collectGarbage')
    await session.send('HeapProfiler.collectGarbage') // the first one only lets go of what waits for others to end
    // Bytes to decimal megabytes: 25,000,000 become 25.
    return (await session.send('Runtime.getHeapUsage')).usedSize / 1e6
  }
  const before = await usedMb()
  await page.evaluate(`edit(${edits})`)
  await page.waitForTimeout(1000) // the last save
  const after = await usedMb()
  await page.close()
  return [
    { what: `Memory after ${edits} edits`, unit: 'MB', value: after, reference: { what: 'before', value: before } },
  ]
}

/**
 * Uploads the snapshot as a new world and enters it by its invitation. Callers need the `worldId`
 * from the answer, not the snapshot's `w0`, to reach this world on the server.
 */
async function join(browser: Browser, server: GameServerPeer, snapshot: WorldSnapshot) {
  const headers = { 'content-type': 'application/json' }
  const request = { method: 'POST', headers, body: JSON.stringify({ snapshot }) }
  const answer = await fetch(`${server.url}/api/worlds`, request)
  const { worldId, inviteCode } = (await answer.json()) as Record<'worldId' | 'inviteCode', string>
  // With 0 saved worlds the injected script installs no storage of its own.
  const { page } = await open(browser, `${server.url}/j/${inviteCode}`, 0)
  await page.click('.ww-modal .ww-btn[data-variant="primary"]')
  await page.waitForFunction(`document.querySelector('.ww-name')?.innerText.includes('online')`)
  return { page, worldId }
}

async function open(browser: Browser, url: string, savedWorlds: number): Promise<{ page: Page; openedMs: number }> {
  // A page made straight from the browser gets its own context, so nothing stored by an earlier
  // measurement carries over.
  const page = await browser.newPage({ bypassCSP: true, viewport: { width: 1280, height: 800 } })
  // Has to come before `goto`: the script wraps the canvas, animation frame and socket functions,
  // and must do so before the game uses them.
  await page.addInitScript(`(${instruments})(${JSON.stringify(worldWith(pieces))}, ${savedWorlds})`)
  await page.goto(url)
  await page.waitForFunction(`document.querySelector('.ww-hud, .ww-modal')`)
  // `firstPictureMs` is 0, and so falsy, until something is first drawn to the `viewport` canvas.
  // The handle then holds that time.
  const opened = await page.waitForFunction('firstPictureMs')
  await page.mouse.click(640, 300) // from now on there is sound
  return { page, openedMs: Number(await opened.jsonValue()) }
}

function worldWith(count: number): WorldSnapshot {
  const start = { worldId: 'w0', name: 'Bench', seed: 'MARS-42', inviteCode: 'BENCH' }
  let world = createWorldState({ ...start, ownerActorId: owner.actorId, ownerName: owner.actorName })
  for (let piece = 0; piece < count; piece++) {
    // Rows of twenty, 2.5 apart. Piece 0 stands at (-25, -25), piece 21 at (-22.5, -22.5) and
    // piece 399 at (22.5, 22.5), so no two share a place.
    const place = { x: (piece % 20) * 2.5 - 25, z: Math.floor(piece / 20) * 2.5 - 25, rotY: 0 }
    const id = { commandId: `c${piece}`, pieceId: `p${piece}`, wallTimeMs: piece }
    world = applyWorldCommand(world, { kind: 'PlacePiece', pieceKind: 'hab_wall', ...id, ...place, ...owner }).state
  }
  // Else whoever opens it can't break what stands there, and half of the edits would be refusals.
  return worldStateToSnapshot({ ...world, manifest: { ...world.manifest, autoOwnership: false } })
}

/**
 * The value at 95 percent of the sorted times: of 240 frames, the one at index 228, so a few
 * single outliers don't decide it. Sorting makes a copy, and an empty list gives `NaN`.
 */
const slowest = (works: number[]) => works.toSorted((a, b) => a - b)[Math.floor(works.length * 0.95)] ?? Number.NaN

/** Runs in the page ahead of the game: keeps its worlds, and takes the time of its frames and of the server's messages. */
const instruments = `(snapshot, savedWorlds) => {
  const worlds = new Map(Array.from({ length: savedWorlds }, (_, at) => {
    const manifest = { ...snapshot.manifest, worldId: 'w' + at }
    return ['w' + at, JSON.stringify({ worldId: 'w' + at, updatedAtMs: at, snapshot: { ...snapshot, manifest } })]
  }))
  const storage = {
    readWorld: async (id) => worlds.get(id) ?? null,
    listWorldIds: async () => [...worlds.keys()],
    writeWorld: () => new Promise((resolve) => setTimeout(resolve, 20)), // as long as a disk takes
    deleteWorld: async () => false,
  }
  if (savedWorlds > 0) globalThis.__VANTREL_WORLDWRIGHT_HOST__ = { storage }

  globalThis.firstPictureMs = 0
  for (const [type, method] of [['GPUCanvasContext', 'getCurrentTexture'], ['CanvasRenderingContext2D', 'putImageData']]) {
    const { prototype = {} } = globalThis[type] ?? {}
    const show = prototype[method]
    prototype[method] = function (...what) {
      if (this.canvas.id === 'viewport') firstPictureMs ||= performance.now()
      return show.apply(this, what)
    }
  }

  const next = requestAnimationFrame.bind(globalThis)
  let frames = new Map()
  globalThis.requestAnimationFrame = (draw) => next((time) => {
    const start = performance.now()
    draw(time)
    frames.set(time, (frames.get(time) ?? 0) + performance.now() - start)
  })
  globalThis.workOfFrames = async (ms) => {
    frames = new Map()
    await new Promise((resolve) => setTimeout(resolve, ms))
    return [...frames.values()]
  }

  globalThis.snapshots = { taken: [], parsed: [] }
  const { set } = Object.getOwnPropertyDescriptor(WebSocket.prototype, 'onmessage')
  Object.defineProperty(WebSocket.prototype, 'onmessage', {
    set(listener) {
      set.call(this, (event) => {
        const start = performance.now()
        listener(event)
        const taken = performance.now()
        if (!event.data.startsWith('{"type":"SnapshotSync"')) return
        JSON.parse(event.data)
        snapshots.taken.push(taken - start)
        snapshots.parsed.push(performance.now() - taken)
      })
    },
  })

  const press = (key) => dispatchEvent(new KeyboardEvent('keydown', { key }))
  const painted = () => new Promise((resolve) => next(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  globalThis.keysToPictures = async (count) => {
    const times = []
    for (let inFront = 0; inFront < 12; inFront++) press('x')
    while (times.length < count) {
      await new Promise((resolve) => setTimeout(resolve, 50))
      const start = performance.now()
      press('e')
      await painted()
      times.push(performance.now() - start)
      press('x') // nothing is put twice into one place
    }
    return times
  }
  globalThis.edit = async (count) => {
    for (let edit = 0; edit < count; edit++) {
      press(edit % 2 ? 'x' : 'e')
      if (edit % 50 === 0) await new Promise((resolve) => setTimeout(resolve))
    }
  }
}`
