import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { Rect } from '../types.ts'

/** A switch without its dashes, and its value: `['headless', 'new']`. */
export type Switches = Map<string, string>

/** Where the first window appears, so that it needs no second move. */
export interface FirstWindow {
  url: string
  bounds?: Rect
  maximized?: boolean
}

const unusedFeatures = [
  'BackForwardCache', // going back loads the page anew, with the events of any other load
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'], // pages for an address bar, which our windows don't have
  ...['NetworkTimeServiceQuerying', 'AutofillServerCommunication', 'OptimizationHints'], // they report to its maker
]

/** For what would report to the browser's maker and has no switch of its own. Nobody answers there. */
const nowhere = 'http://127.0.0.1:9'

const always = [
  '--remote-debugging-pipe', // JSON on the file descriptors 3 and 4; the browser ends when they close
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--test-type', // else a bar above the page warns of the flags below
  '--disable-search-engine-choice-screen',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  `--gaia-url=${nowhere}`,
  `--component-updater=url-source=${nowhere}`,
  `--disable-features=${unusedFeatures.join(',')}`,
  '--force-dark-mode', // until a page paints, its window is dark
  '--class=Vantrel',
  // Our schemes stand on addresses below "localhost". They are answered by the shell, never by a server.
  '--host-resolver-rules=MAP *.localhost ~NOTFOUND, EXCLUDE localhost',
]

/** What every process of the browser is started with, also the short-lived ones that ask for a window. */
export function commonFlags(profile: string, switches: Switches): string[] {
  const own = [...switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  const isRoot = process.platform === 'linux' && process.getuid?.() === 0
  return [`--user-data-dir=${profile}`, ...always, ...(isRoot ? ['--no-sandbox'] : []), ...own]
}

export function firstWindowFlags(first: FirstWindow | undefined): string[] {
  if (!first) return ['--no-startup-window']
  const { url, bounds, maximized } = first
  return [
    `--app=${url}`,
    ...(bounds ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`] : []),
    ...(maximized ? ['--start-maximized'] : []),
  ]
}

/** The browser's profile belongs to the app alone. One from a snap can't read hidden folders of the home. */
export function profileFolder(program: string, userData: string): string {
  if (!program.startsWith('/snap/')) return join(userData, 'browser')
  return join(homedir(), 'snap', basename(program), 'common', 'vantrel')
}
