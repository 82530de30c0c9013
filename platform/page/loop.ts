import { options } from 'preact'
import { attempt, report } from './report.ts'

/** How soon the page shows what a message changed: at the end of the event that sent it, or with the next frame. */
export type Pace = 'event' | 'frame'

/** A page that gets no frames, for example while hidden, is drawn after this time. */
const FRAMELESS_MS = 100

/** Ports that answer every drawing with a message would otherwise hold up the page for good. */
const MOST_DRAWINGS_AT_ONCE = 50

const messages: Array<{ readonly deliver: () => void; readonly pace: Pace }> = []
let handling: Pace | null = null
let drawing = false
let drawAgain = false
let stopWaiting: (() => void) | null = null
let focuses: Array<() => void> = []
let afterDraws: Array<() => void> = []

let renderChanged: (() => void) | null = null
options.debounceRendering = (render) => {
  renderChanged = render
}

/**
 * Puts a message into the page's queue. Unless an update or a drawing is going on, it has been handled on return. What
 * a message leads to at once keeps its pace.
 */
export function post(deliver: () => void, pace: Pace): void {
  messages.push({ deliver, pace: handling ?? pace })
  if (!handling && !drawing) handleMessages()
}

function handleMessages() {
  for (let next = messages.shift(); next; next = messages.shift()) {
    handling = next.pace
    attempt('A message', next.deliver)
  }
  handling = null
}

/** Asks for a redraw at the pace of the message that is being handled. */
export function requestDraw(): void {
  if (drawing) drawAgain ||= handling !== 'frame'
  else if (handling === 'event') afterEvent(draw)
  awaitFrame()
}

/** Runs a callback once the page shows the current models. */
export function afterDraw(callback: () => void): void {
  afterDraws.push(callback)
  awaitFrame()
}

/** Focuses something once the page shows the current models, before any `afterDraw` callback runs. */
export function focusAfterDraw(focus: () => void): void {
  focuses.push(focus)
  requestDraw()
}

/**
 * Runs a callback when the event that is being handled has reached all its listeners, so that they still find the
 * elements it met.
 */
export function afterEvent(callback: () => void): void {
  const event = window.event
  if (!event?.bubbles || event.currentTarget === window) {
    queueMicrotask(callback)
    return
  }
  const run = () => {
    window.removeEventListener(event.type, run)
    clearTimeout(timer)
    callback()
  }
  window.addEventListener(event.type, run)
  const timer = setTimeout(run) // for an event that is kept from reaching the window
}

function awaitFrame() {
  if (stopWaiting) return
  const frame = requestAnimationFrame(draw)
  const timer = setTimeout(draw, FRAMELESS_MS)
  stopWaiting = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    stopWaiting = null
  }
}

function draw() {
  if (stopWaiting && !handling && !drawing) drawChanges()
}

/** Puts a tree into the document or takes it out, together with all that follows from that. */
export function drawTree(render: () => void): void {
  if (handling || drawing) {
    render()
    requestDraw()
    return
  }
  drawing = true
  try {
    render()
  } finally {
    drawChanges()
  }
}

function drawChanges() {
  drawing = true
  let count = 0
  do {
    drawAgain = false
    stopWaiting?.()
    const render = renderChanged
    renderChanged = null
    if (render) attempt('Drawing the page', render)
    handleMessages()
  } while (drawAgain && ++count < MOST_DRAWINGS_AT_ONCE)
  drawing = false
  if (drawAgain) report('Drawing the page', new Error('Every drawing sends messages that need another one.'))
  if (drawAgain || renderChanged) awaitFrame()
  const callbacks = [...focuses, ...afterDraws]
  focuses = []
  afterDraws = []
  for (const callback of callbacks) attempt('What follows a drawing', callback)
}
