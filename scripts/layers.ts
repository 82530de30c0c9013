import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { parseSync } from 'vite'

/**
 * Lowest first, one height a line: a folder imports, types included, only from itself and from those on lines before its
 * own. What it needs of a higher one it declares as an interface, and the assembly at the top hands it in.
 */
const heights: Record<string, string[][]> = {
  main: [
    ['base'],
    ['host/ipc'],
    ['host/schemes'],
    ['host/account'],
    ['host/windows'],
    ['host/feature.ts'],
    ['memory', 'wallet', 'acp'],
    ['harness/core'],
    ['models'],
    ['exec'],
    ['local-servers'],
    ['inference'],
    ['tools', 'voice'],
    ['delegates'],
    ['tavik/core'],
    ['harness/compaction'],
    ['harness'],
    ['engine'],
    ['tavik/control'],
    ['bench', 'worldwright'],
    ['program'],
    ['program/entry'],
  ],
  renderer: [
    ['base'],
    ['host-bridge'],
    ['ui'],
    ['e2ee'],
    ['cloud'],
    ['session'],
    ['app/model'],
    ['app/update'],
    ['app/commands'],
    ['app/subscriptions'],
    ['voice', 'wallet', 'composer', 'rsi', 'swarm', 'mesh'],
    ['chat'],
    ['compact-chat'],
    ['program'],
  ],
}

const pages = ['shared', 'gx3d', 'platform/page', 'platform/shell/urls.ts', 'platform/engine/tools/guess-encoding.ts']

/**
 * What a folder may import besides. Imports of another top folder, types included, need a line here and go by name
 * (`#shared/…`); each folder of `platform/` counts as a top folder. A folder without a line has that of its top folder.
 */
const mayImport: Record<string, string[]> = {
  shared: [],
  platform: [],
  gx3d: ['shared'],
  main: ['shared', 'platform'],
  'main/host/bridge': ['shared', 'platform/shell/urls.ts'],
  renderer: pages,
  'renderer/mesh': [...pages, 'renderer/wallet', 'renderer/swarm'],
  'renderer/worldwright': [...pages, 'renderer/base', 'renderer/ui'],
  'renderer/gallery': [...pages, 'renderer'],
  scripts: [
    'main/delegates/claude/sdk-package.ts',
    'main/models/hardware/drm-devices.ts',
    'main/tools/pdf/pdf.fixture.ts',
    'platform/shell/browser/find.ts',
    'platform/shell/desktop/tool.ts',
    'platform/shell/program.ts',
    'platform/shell/updater.ts',
    'platform/shell/urls.ts',
    'platform/wallet-policy/build.ts',
    'shared/net/page-policy.ts',
  ],
}

/** By these a page asks the main process and the cloud. What draws leaves that to commands in folders without a view. */
const askers = ['host-bridge/ask-host', 'host-bridge/desktop-calls', 'host-bridge/ide-bridge']
  .concat(['cloud/http-json', 'cloud/client/ask-for'])
  .map((name) => `renderer/${name}.ts`)

/** There git obeys a project's settings only where a caller says so. */
const gitFolder = 'main/base/git'

export interface Import {
  /** The importing file, from the project's root. */
  file: string
  /** What stands between the quotes. */
  target: string
}

/** The rule that an import breaks, in words, or nothing. */
export function brokenRule({ file, target }: Import): string | undefined {
  const relative = target.startsWith('.')
  if (!relative && !target.startsWith('#')) return // a package
  if (!file.includes('/') || /^(test|bench)\//.test(file)) return // settings and tests see everything

  const to = placeOf({ file, target })
  const [top, toTop] = [topFolder(file), topFolder(to)]
  const hasNames = top !== 'platform/quorlix' // a package of its own, which knows nothing of the project's names
  if (relative && top !== toTop && hasNames) return `another top folder is imported by its name, #${to}`
  const isTest = isForTests(file)
  if (!relative && top === toTop) return isTest ? undefined : `imports inside ${top}/ are relative`

  const [room, toRoom] = [roomOf(file), roomOf(to)]
  const allowed = mayImport[room] ?? mayImport[file.split('/')[0]!] ?? []
  if (allowed.some((folder) => isIn(to, folder))) return
  if (top !== toTop) return isTest && toTop === 'test' ? undefined : `${room}/ may not import ${toTop}/`

  if (room === toRoom || isTest) return
  if (room === top) return `${path.posix.dirname(file)}/ needs a height in scripts/layers.ts`
  if (!foldersBelow(room, top).includes(toRoom)) return `${toRoom}/ does not stand below ${room}/`
}

/** Whether a source file starts git past the one folder that keeps a project from starting what it names. */
export const startsGit = (file: string, source: string): boolean =>
  /^(main|platform)\//.test(file) &&
  !isIn(file, gitFolder) &&
  !isForTests(file) &&
  /\b(exec|spawn)\w*\(\s*'git'/.test(source)

/** All in the source that breaks a rule, one line each. */
export function findBrokenRules(root: string): string[] {
  const files = globSync('**/*.{ts,tsx}', {
    cwd: root,
    exclude: (name) => /(^|[\\/])(node_modules|dist)$/.test(name),
  }).map((file) => file.replaceAll(path.sep, '/'))
  const drawing = new Set(files.filter((file) => file.endsWith('.tsx') && !isForTests(file)).map(path.posix.dirname))
  return files.flatMap((file) => {
    const source = readFileSync(path.join(root, file), 'utf8')
    const imports = importsOf(file, source).flatMap((found) => {
      const asks = drawing.has(path.posix.dirname(file)) && !isForTests(file) && askers.includes(placeOf(found))
      const rule = asks ? 'a folder with views asks nobody; its commands lie in another one' : brokenRule(found)
      return rule ? [`${found.file} imports ${found.target}: ${rule}`] : []
    })
    return startsGit(file, source) ? [...imports, `${file} starts git: only ${gitFolder}/ does`] : imports
  })
}

/** What a module imports, also later and for its types alone. */
export function importsOf(file: string, source: string): Import[] {
  const { staticImports, staticExports, dynamicImports } = parseSync(file, source).module
  const named = [...staticImports, ...staticExports].flatMap((statement) => {
    const request = 'moduleRequest' in statement ? statement.moduleRequest : statement.entries[0]?.moduleRequest
    return request ? [{ file, target: request.value }] : []
  })
  const loaded = dynamicImports.map(({ moduleRequest: { start, end } }) => source.slice(start + 1, end - 1))
  return [...named, ...loaded.map((target) => ({ file, target }))]
}

/** The imported file, from the project's root. */
const placeOf = ({ file, target }: Import) =>
  target.startsWith('.') ? path.posix.join(path.posix.dirname(file), target) : target.slice(1)

const isForTests = (file: string) => /[/.-](test|testing|fixture|example)[/.-]/.test(file)
const isIn = (file: string, folder: string) => file === folder || file.startsWith(`${folder}/`)
const topFolder = (file: string) => file.split('/', file.startsWith('platform/') ? 2 : 1).join('/')

const rooms = [
  ...Object.entries(heights).flatMap(([top, order]) => order.flat().map((folder) => `${top}/${folder}`)),
  ...Object.keys(mayImport).filter((folder) => folder.includes('/')),
].sort((a, b) => b.length - a.length) // a room within another comes first

/** The folder with a height or a line of its own that a file lies in, else its top folder. */
const roomOf = (file: string) => rooms.find((room) => isIn(file, room)) ?? topFolder(file)

function foldersBelow(room: string, top: string): string[] {
  const order = (heights[top] ?? []).map((row) => row.map((folder) => `${top}/${folder}`))
  const height = order.findIndex((row) => row.includes(room))
  return order.slice(0, Math.max(height, 0)).flat()
}
