import { startDisplay } from '#platform/shell/testing.ts'
import { measureAgentSteps } from './agent-steps.ts'
import { measureConversationSearch } from './conversation-search.ts'
import { measureEngine } from './engine.ts'
import type { Figure } from './figure.ts'
import { measureFirstPaint } from './first-paint.ts'
import { measureLocalPrompt } from './local-prompt.ts'
import { measureMessages } from './messages.ts'
import { measureProvider } from './provider.ts'
import { measureReply } from './reply.ts'
import { measureScene } from './scene.ts'
import { measureWorld } from './worldwright.ts'

// One measurement after the other, so that none disturbs the next.
const { DISPLAY, WAYLAND_DISPLAY } = process.env
const display = DISPLAY || WAYLAND_DISPLAY ? undefined : await startDisplay()
if (display) process.env.DISPLAY = display.name
try {
  const measures = [
    measureFirstPaint,
    measureMessages,
    measureEngine,
    measureLocalPrompt,
    measureProvider,
    measureAgentSteps,
    measureReply,
  ]
  for (const measure of [...measures, measureConversationSearch, measureScene, measureWorld])
    for (const figure of await measure()) print(figure)
} finally {
  display?.close()
}

process.exit() // the browser's driver would keep it waiting

function print({ what, unit = 'ms', value, reference }: Figure) {
  const amount = (number: number) => `${number.toFixed(number < 10 ? 2 : 0)} ${unit}`
  console.log(`${what.padEnd(40)}${amount(value).padStart(10)}   ${reference.what}: ${amount(reference.value)}`)
}
