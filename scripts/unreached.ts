import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { importsOf } from './layers.ts'

/** Where the program begins: its processes, pages, and the programs that it starts. */
const entries = [
  'main/program/entry/start.ts',
  'main/host/bridge/bridge.ts',
  'main/exec/runner/daemon.ts',
  'renderer/program/main.tsx',
  'renderer/program/service-worker.ts',
  'renderer/worldwright/main.ts',
  'renderer/gallery/main.tsx',
]

/** All that lies here is a beginning, too: the gallery finds its sections by itself, and a browser loads the web application. */
const entryFolders = ['renderer/gallery/sections/', 'renderer/program/web-app/']

/** What no start of the program on a person's computer loads, by who uses it. Whatever loses its last user goes. */
const usedElsewhere: Readonly<Record<string, readonly string[]>> = {
  'Other pages of the cloud: nothing here uses it': [
    'renderer/cloud/contract',
    'renderer/cloud/records/acp-registry.ts',
    'renderer/cloud/records/browser-actions.ts',
    'renderer/cloud/records/calendar-events.ts',
    'renderer/cloud/records/capability-grants.ts',
    'renderer/cloud/records/custom-providers.ts',
    'renderer/cloud/records/external-sessions.ts',
    'renderer/cloud/records/host-clis.ts',
    'renderer/cloud/records/locale.ts',
    'renderer/cloud/records/mail.ts',
    'renderer/cloud/records/notes.ts',
    'renderer/cloud/records/one-password.ts',
    'renderer/cloud/records/page-previews.ts',
    'renderer/cloud/records/runtime-launch.ts',
    'renderer/cloud/records/secret-requests.ts',
    'renderer/cloud/records/tool-capabilities.ts',
    'renderer/compact-chat/host-transport.ts',
    'renderer/compact-chat/web-transport.ts',
    'renderer/rsi/colleague-records.ts',
    'renderer/session/workspace-diff-query.ts',
    'renderer/ui/tokens/surface.tsx',
  ],
  'Other clients of an account, which read what is sealed for its devices': [
    'renderer/e2ee/devices/conversation-writes.ts',
    'renderer/e2ee/primitives/sha3-sponge.ts',
  ],
  'Programs that have this one as a library, without windows or without Agent Tavik': [
    'main/tavik/core/event-bus.ts',
    'main/tavik/core/modules.ts',
    'main/tools/code-mode-section.ts',
    'main/tools/host/engine-turns.ts',
  ],
}

const isForeign = (name: string) => /(^|[\\/])(node_modules|dist)$/.test(name)
const isForTests = (file: string) => /[/.-](test|fixture|example)[/.-]/.test(file)
/** Packages of their own, with entries of their own. */
const isElsewhere = (file: string) => /^(test|bench|scripts|platform)\//.test(file)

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
  const isEntry = (file: string) => entries.includes(file) || entryFolders.some((folder) => file.startsWith(folder))
  for (const file of files) if (isEntry(file) && !isForTests(file)) reach(file)

  const isIn = (file: string, place: string) => file === place || file.startsWith(`${place}/`)
  const places = Object.values(usedElsewhere).flat()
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
