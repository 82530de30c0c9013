import { spawnSync } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { findBrowser } from '#platform/shell/browser/find.ts'
import { hasTool } from '#platform/shell/desktop/tool.ts'

/** Programs that the tests run, and the Debian packages that have them. */
const testPrograms: Record<string, string> = {
  git: 'git',
  make: 'make',
  tar: 'tar',
  zstd: 'zstd',
  ps: 'procps',
  pdftotext: 'poppler-utils',
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xprop: 'x11-utils',
  xdotool: 'xdotool',
  zenity: 'zenity',
  bwrap: 'bubblewrap',
  'dbus-run-session': 'dbus',
  'gnome-keyring-daemon': 'gnome-keyring',
}

/** Ends this process with a message where no window can be opened. */
export function needWindows() {
  const { DISPLAY, WAYLAND_DISPLAY, VX_SMOKE_EXIT } = process.env
  const isHeadless = VX_SMOKE_EXIT === '1' || process.argv.some((argument) => argument.startsWith('--headless'))
  if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && !isHeadless) {
    stop('There is no display to open a window on. A virtual one will do, from the package xvfb: xvfb-run npm start')
  }
  needBrowser()
}

function needBrowser() {
  if (findBrowser()) return
  if (canInstall()) install(['chromium'])
  if (findBrowser()) return
  stop('Vantrel shows its windows with Chromium, Google Chrome or Microsoft Edge. Please install one of them.')
}

/** Ends this process with a message when tests could not run. */
export function needTestPrograms() {
  if (process.platform !== 'linux') stop('The tests run on Linux only.')
  needBrowser()
  const missing = () => [
    ...Object.keys(testPrograms).filter((program) => !hasTool(program, process.env)),
    ...(hasTorrentLibrary() ? [] : ['python3-libtorrent']),
  ]
  const packages = () => missing().map((program) => testPrograms[program] ?? program)
  if (missing().length > 0 && canInstall()) install(packages())
  if (missing().length === 0) return
  const byHand = hasTool('apt-get', process.env) ? `\n  sudo apt-get install ${packages().join(' ')}` : ''
  stop(`The tests need these programs: ${missing().join(', ')}.${byHand}`)
}

/** Ends this process with a message where no program may be started from a folder, as on disks mounted with `noexec`. */
export function needProgramsIn(folder: string) {
  const program = path.join(folder, 'program')
  writeFileSync(program, '#!/bin/sh\n', { mode: 0o755 })
  if (spawnSync(program).status === 0) return
  rmSync(folder, { recursive: true })
  const wayOut = 'mkdir -p ~/tests && TMPDIR=~/tests npm test'
  stop(
    `The tests start programs of their own, which ${path.dirname(folder)} doesn't allow. Elsewhere they can:\n  ${wayOut}`,
  )
}

/** The other peer of the swarm's tests. It belongs to the system's own Python. */
const hasTorrentLibrary = () => spawnSync('/usr/bin/python3', ['-c', 'import libtorrent']).status === 0

/** On Debian and Ubuntu, as root. */
const canInstall = () => process.getuid?.() === 0 && hasTool('apt-get', process.env)

function install(packages: string[]) {
  console.error(`Installing ${packages.join(', ')} …`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  for (const args of [['update'], ['install', '--yes', '--no-install-recommends', ...packages]]) {
    const { status, stdout, stderr } = spawnSync('apt-get', ['-qq', ...args], { env, encoding: 'utf8' })
    if (status !== 0) console.error(`${stdout}${stderr}`.trim())
  }
}

export function stop(message: string): never {
  console.error(message)
  process.exit(1)
}
