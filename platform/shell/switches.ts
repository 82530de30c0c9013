import type { Switches } from './browser/flags.ts'
import type { ShellApp } from './types.ts'

/** Switches on the program's own command line that are meant for the browser. */
const forBrowser = [
  'headless',
  'no-sandbox', // for containers in which the browser can't have one
  'ozone-platform',
  'ozone-platform-hint',
  'force-device-scale-factor',
  'enable-unsafe-webgpu',
  'enable-features',
  'use-vulkan',
  'use-angle',
  'use-fake-device-for-media-stream',
]

/** The switches that the browser is started with, and the view of them that the application has. */
export function createSwitches(argv: string[]): { switches: Switches; commandLine: ShellApp['commandLine'] } {
  const given = new Map<string, string>()
  for (const argument of argv) {
    const [, name, value = ''] = /^--([\w-]+)(?:=(.*))?$/s.exec(argument) ?? []
    if (name) given.set(name, value)
  }
  const switches: Switches = new Map([...given].filter(([name]) => forBrowser.includes(name)))
  if (switches.get('headless') === '') switches.set('headless', 'new')
  return {
    switches,
    commandLine: {
      has: (name) => switches.has(name) || given.has(name),
      append: (name, value = '') => void switches.set(name, value),
    },
  }
}
