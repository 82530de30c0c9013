import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { TargetGone } from '../browser/pipe.ts'
import { type ChooserOptions, createFileChooser, type FolderListing, showMessageBox } from '../page/functions.js'
import type { PageWorld, PageWorlds } from '../page-world.ts'
import type { ShellSchemes, ShellWindow, ShellWindows } from '../types.ts'
import type { DialogTool, OpenRequest } from './requests.ts'
import { fontAddress, style } from './style.ts'

const scheme = 'vx-shell'
const address = `${scheme}://dialog/`

const page = `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="color-scheme" content="dark"><style>${style}</style><body></html>`
const headers = {
  'content-type': 'text/html; charset=utf-8',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; font-src 'self'",
}
/** The application's own font. Without its package the dialogs are written in the system's. */
const font = 'inter-ui/variable-latin/InterVariable-subset.woff2'

interface OwnPageOptions {
  windows: ShellWindows
  schemes: ShellSchemes
  worlds: PageWorlds
}

export function isOwnDialog(window: ShellWindow): boolean {
  return window.page.url.startsWith(address)
}

/**
 * The shell's own dialogs, where the desktop has no tool for them. Each is a small window that no page of the application
 * can draw over or answer: its address is served only here, and its content is drawn by the shell's own code.
 */
export function createOwnDialogs(options: OwnPageOptions): () => DialogTool {
  const { schemes } = options
  schemes.declare([{ scheme, host: 'dialog' }])
  schemes.handle(scheme, ({ url }) =>
    url.endsWith(fontAddress)
      ? schemes.fetchFile(fileURLToPath(import.meta.resolve(font)))
      : new Response(page, { headers }),
  )
  return () => ownDialog(options)
}

function ownDialog({ windows, worlds }: OwnPageOptions): DialogTool {
  let shown: ShellWindow | undefined

  /** Opens a window and waits for its answer; undefined when the user closes it. */
  function ask<T>(title: string, [width, height]: [number, number], draw: (world: PageWorld) => Promise<unknown>) {
    const below = windows.focused()?.bounds()
    const place = below && {
      x: Math.round(below.x + (below.width - width) / 2),
      y: Math.round(below.y + (below.height - height) / 2),
    }
    const looks = { minWidth: 360, minHeight: 160, backgroundColor: '#0e0e11' }
    const window = windows.create({ title, width, height, ...place, ...looks })
    shown = window
    return new Promise<T | undefined>((done) => {
      window.on('closed', () => {
        stop()
        done(undefined)
      })
      // When the browser has crashed, the page comes back empty.
      const stop = worlds.on('ready', (world) => {
        if (world.window !== window) return
        world.on('answer', (given) => {
          done(given as T)
          // By then, who asked has the focus. Else the desktop would first give it to any other window.
          setImmediate(() => window.close())
        })
        world
          .run(`document.body || new Promise((done) => addEventListener('DOMContentLoaded', () => done()))`)
          .then(() => draw(world))
          .catch((error) => {
            if (!(error instanceof TargetGone)) console.error(`A dialog could not be shown. ${error.message}`)
            window.close()
          })
      })
      window.page.load(address)
    })
  }

  async function choose(purpose: ChooserOptions['purpose'], request: OpenRequest): Promise<string[]> {
    const { title, defaultPath, filters = [], multiple = false } = request
    const extensions = filters.flatMap((filter) => filter.extensions.map((extension) => `.${extension}`))
    const isOffered = (name: string) =>
      purpose !== 'folder' && (extensions.length === 0 || extensions.some((end) => end === '.*' || name.endsWith(end)))
    let folder = homedir()

    const paths = await ask<string[]>(title, [720, 520], async (world) => {
      let [asked, answered] = [0, 0]
      const open = async (path: string | Promise<string>) => {
        const number = ++asked
        const listing = await listFolder(await path, isOffered)
        if (number < answered) return // the user is in another folder by now
        if (!listing.problem) [folder, answered] = [listing.path, number]
        await world.run(`showFolder(${JSON.stringify(listing)})`)
      }
      world.on('folder', (path) => {
        open(resolve(folder, path as string)).catch(() => {}) // its window has been closed
      })
      await world.call(createFileChooser, { purpose, multiple, name: basename(defaultPath ?? '') })
      const start = resolve(folder, defaultPath ?? '')
      // It may name a file that is still to be written.
      await open(find(start).then((found) => (found ? start : dirname(start))))
    })
    return (paths ?? []).map((path) => resolve(folder, path))
  }

  const dialogs: DialogTool = {
    chooseFiles: (request) => choose(request.folder ? 'folder' : 'files', request),

    async chooseNewFile(request) {
      const [path] = await choose('new-file', request)
      if (!path) return []
      if (!existsSync(path)) return [path]
      const answer = await dialogs.ask({
        kind: 'warning',
        title: request.title,
        message: `Replace “${basename(path)}”?`,
        detail: `A file with this name already exists in ${dirname(path)}.`,
        buttons: ['Cancel', 'Replace'],
        defaultId: 0,
        cancelId: 0,
      })
      return answer === 1 ? [path] : dialogs.chooseNewFile({ ...request, defaultPath: path })
    },

    async ask(request) {
      const width = 440
      const answer = await ask<number>(request.title, [width, 200], async (world) => {
        const height = await world.call(showMessageBox, request)
        world.window.setContentSize(width, height)
      })
      return answer ?? request.cancelId
    },

    bringForward() {
      if (shown?.isMinimized()) shown.restore()
      shown?.focus()
    },
  }
  return dialogs
}

const find = (path: string) => stat(path).catch(() => null)

/** Lists a folder, or the one that a file lies in; without hidden entries, folders first. */
async function listFolder(path: string, isOffered: (name: string) => boolean): Promise<FolderListing> {
  const found = await find(path)
  if (!found) return { path, entries: [], problem: `There is no folder ${path}` }
  if (!found.isDirectory()) return { ...(await listFolder(dirname(path), isOffered)), selected: basename(path) }
  try {
    const names = (await readdir(path)).filter((name) => !name.startsWith('.'))
    const isFolder = async (name: string) => (await find(join(path, name)))?.isDirectory() === true
    const entries = await Promise.all(names.map(async (name) => ({ name, isFolder: await isFolder(name) })))
    const order = new Intl.Collator(undefined, { numeric: true })
    return {
      path,
      entries: entries
        .filter((entry) => entry.isFolder || isOffered(entry.name))
        .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name)),
    }
  } catch (error) {
    return { path, entries: [], problem: `This folder can't be opened: ${(error as Error).message}` }
  }
}
