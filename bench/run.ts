/*
 * Runs the benchmarks and prints their figures. Given the name of a measurement it runs that one
 * in this process; otherwise it starts itself once for each name, and the children print to the
 * same terminal.
 */
import { spawnSync } from 'node:child_process'
import { startDisplay } from '#platform/shell/testing.ts'
import { measureAgentSteps } from './agent-steps.ts'
import { measureConversationSearch } from './conversation-search.ts'
import { measureEngine } from './engine.ts'
import type { Figure } from './figure.ts'
import { measureLocalPrompt } from './local-prompt.ts'
import { measureMessages } from './messages.ts'
import { measureProvider } from './provider.ts'
import { measureReply } from './reply.ts'
import { measureScene } from './scene.ts'
import { measureUsableWindow } from './usable-window.ts'
import { measureWorld } from './worldwright.ts'

/**
 * The keys are the names given on the command line, and their order is the order of the runs.
 */
const measures: Readonly<Record<string, () => Promise<Figure[]>>> = {
  measureUsableWindow,
  measureMessages,
  measureEngine,
  measureLocalPrompt,
  measureProvider,
  measureAgentSteps,
  measureReply,
  measureConversationSearch,
  measureScene,
  measureWorld,
}

// One measurement after the other, each in a process of its own, so that none disturbs the next.
const wanted = measures[process.argv[2] ?? '']
if (wanted) for (const figure of await wanted()) print(figure)
else await measureAll()
// Without an argument, exit keeps the process.exitCode that measureAll may have set.
process.exit() // the browser's driver would keep it waiting

async function measureAll() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const display = DISPLAY || WAYLAND_DISPLAY ? undefined : await startDisplay()
  // Set before the loop, because the children inherit this environment.
  if (display) process.env.DISPLAY = display.name
  for (const name of Object.keys(measures)) {
    const { status } = spawnSync(process.execPath, [import.meta.filename, name], { stdio: 'inherit' })
    // A child ended by a signal has the status null and counts as failed too. The remaining
    // measurements still run.
    if (status !== 0) process.exitCode = 1
  }
  display?.close()
}

function print({ what, unit = 'ms', value, reference }: Figure) {
  // Small numbers keep two decimals: 3.456 becomes 3.46 ms, while 123.4 becomes 123 ms.
  const amount = (number: number) => `${number.toFixed(number < 10 ? 2 : 0)} ${unit}`
  console.log(`${what.padEnd(40)}${amount(value).padStart(10)}   ${reference.what}: ${amount(reference.value)}`)
}
