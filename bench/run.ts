import { startDisplay } from '#platform/shell/testing.ts'
import type { Figure } from './figure.ts'
import { measureFirstPaint } from './first-paint.ts'
import { measureMessages } from './messages.ts'
import { measureStream } from './stream.ts'

// npm run bench: one figure after the other, so that none disturbs the next.
const display = process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? undefined : await startDisplay()
if (display) process.env.DISPLAY = display.name

for (const measure of [measureFirstPaint, measureMessages, measureStream]) {
  for (const { what, value, unit, reference } of await measure()) {
    const show = (number: number) => `${number.toPrecision(3).replace(/e.*/, '')} ${unit}`
  }
}
display?.close()
