import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { importsOf } from './layers.ts'

/** Where the program begins: its processes, pages, and the programs that it starts. */
const entries = [
  'main/program/entry/main.ts',
  'main/host/bridge/bridge.ts',
  'main/exec/runner/daemon.ts',
  'renderer/app/program/main.tsx',
  'renderer/app/program/service-worker.ts',
  'renderer/gallery/main.tsx',
]

/** Files and folders that nothing reaches yet, each with the feature that will. They leave the list with it. */
const waiting: Readonly<Record<string, string>> = {}

const isForeign = (name: string) => /(^|[\\/])(node_modules|dist)$/.test(name)
const isForTests = (file: string) => /[/.-](test|fixture|example)[/.-]/.test(file)
/** Packages of their own, with entries of their own. */
const isElsewhere = (file: string) =>
  /^(test|bench|scripts|platform\/(quorlix|swarm|wallet-policy|claude-agent))\//.test(file)

/** Source that the program never reaches, and lines of the list above that are no longer needed. */
export function findUnreached(root: string): string[] {
  const files = globSync('*/**/*.{ts,tsx}', { cwd: root, exclude: isForeign }).map((file) =>
    file.replaceAll(path.sep, '/'),
  )
  const reached = new Set<string>()
  const reach = (file: string) => {
    if (reached.has(file) || !/\.tsx?$/.test(file)) return
    reached.add(file)
    const source = readFileSync(path.join(root, file), 'utf8')
    const threads = [...source.matchAll(/new URL\('(\.[^']+\.ts)', import\.meta\.url\)/g)].map(([, target]) => target!)
    const imports = importsOf(file, source).map(({ target }) => target)
    for (const target of [...imports, ...threads]) {
      const to = target.replace(/\?.*$/, '')
      if (to.startsWith('#')) reach(to.slice(1))
      else if (to.startsWith('.')) reach(path.posix.join(path.posix.dirname(file), to))
    }
  }
  const known = new Set(files)
  for (const entry of entries) if (known.has(entry)) reach(entry)

  const isIn = (file: string, place: string) => file === place || file.startsWith(`${place}/`)
  const places = Object.keys(waiting)
  const unreached = files.filter(
    (file) => !reached.has(file) && !isForTests(file) && !isElsewhere(file) && !/\.d\.ts$/.test(file),
  )
  return [
    ...unreached
      .filter((file) => !places.some((place) => isIn(file, place)))
      .map((file) => `${file} is never reached by the program`),
    ...places
      .filter((place) => !unreached.some((file) => isIn(file, place)))
      .map((place) => `${place} is reached: take it off the list in scripts/unreached.ts`),
  ]
}
