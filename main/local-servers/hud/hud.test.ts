/*
 * Drives the telemetry hub and the pop-out with plain objects in place of the server, the pages
 * and the windows. A helper builds a hub that is subscribed from the start, along with a state
 * that the tests change while it runs and a list of the frames it pushes. Engine events and stream
 * progress go in; phases, figures and the number of times the hub gave up are compared. The last
 * test needs no hub and counts windows and announcements.
 */
import { expect, test, vi } from 'vitest'
import { Events } from '#platform/shell/emitter.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import type { Qwen4TelemetryFrame } from '#shared/contracts/qwen4-telemetry.ts'
import { personLeaves } from '../../base/person.ts'
import type { InferenceTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'
import { resolveQwen4LocalPaths } from '../qwen4/paths.ts'
import { Popout } from './popout.ts'
import { Qwen4TelemetryHub } from './telemetry-hub.ts'

const qwen4 = 'quorlix/qwen4-35b-a3b'
const server = { port: null, baseUrl: null, engine: null, ctx: 4096, modelFile: null, error: null }
const abilities = { mtpActive: false, visionReady: false, isQwen4: true, takesTools: true }

function watch(selected: string) {
  const frames: Qwen4TelemetryFrame[] = []
  // The hub reads the model and the server's state through functions at each use, so assigning
  // here takes effect at once. The last member counts the calls of onNonQwen4ModelSelected.
  const state = { selected, isStarting: false, left: 0 }
  const hub = new Qwen4TelemetryHub({
    getSelectedModel: () => state.selected,
    qwen4: {
      getServerSnapshot: () => ({ ...server, ...abilities, state: state.isStarting ? 'starting' : 'ready' }),
      resolvePaths: () =>
        resolveQwen4LocalPaths({ platform: 'darwin', arch: 'arm64', env: {}, homeDir: '/nowhere' }, []),
      isMtpActive: () => false,
      isVisionReady: () => false,
      getEffectiveContextTokens: () => 4096,
    },
    getHardwareReport: () => ({ backend: 'metal', deviceName: 'M9' }),
    pushFrame: (frame) => frames.push(frame),
    onNonQwen4ModelSelected: () => (state.left += 1),
  })
  // Without a subscription nothing would be pushed. The first frame is returned here, not pushed,
  // so the list starts empty although number 1 is taken.
  hub.setSubscribed(true)
  return { hub, state, frames }
}

const progress: StreamProgress = {
  isReasoning: true,
  isToolCall: false,
  completionTokens: 7,
  reasoningTokens: 7,
  ttftMs: 300,
  atMs: 0,
  instantTokPerSec: 12.5,
  latestPiece: 'Let me\n see',
  sessionId: 'ses_1',
}

test('whoever leaves takes their last words along', () => {
  const { hub, frames } = watch(qwen4)
  hub.recordStreamProgress(progress)
  expect(hub.buildFrame().metrics.latestTokenPreview).toBe('Let me see')
  personLeaves()
  // The turn has to be cleared before this frame is built, or the frame that announces the rest
  // would carry the text once more.
  expect(frames.at(-1)).toMatchObject({ phase: 'idle', turnId: '' })
  for (const frame of [frames.at(-1), hub.buildFrame()]) expect(JSON.stringify(frame)).not.toContain('Let me see')
})

test.each([qwen4, 'agent-tavik/agent-tavik'])('a turn of %s can be watched', (modelId) => {
  // The clock that spaces the frames stands still until the test moves it, so the outcome doesn't
  // depend on the speed of the computer.
  vi.useFakeTimers({ toFake: ['performance'] })
  const { hub, state, frames } = watch(modelId)
  state.isStarting = true
  // Booting is an idle turn seen while the server starts. This frame takes number 2.
  expect(hub.getLatestFrame()).toMatchObject({ phase: 'booting', serverState: 'starting' })
  state.isStarting = false

  // Opens the turn, which pushes the prefill frame at once; the text itself comes 0 ms later and
  // is held back.
  hub.recordStreamProgress({ ...progress, modelId })
  hub.recordEngineEvent({ kind: 'reply', text: 'Hello', conversationId: 'one' })
  expect(frames.map(({ phase }) => phase)).toEqual(['prefill']) // the rest came too soon
  // A tool call is pushed without regard to the interval.
  hub.recordEngineEvent({ kind: 'view', path: 'notes.md', found: true, conversationId: 'one' })
  // 100 ms is past the interval of 65 ms, so the next text gets a frame.
  vi.advanceTimersByTime(100)
  hub.recordStreamProgress({ ...progress, modelId })
  // Prefill was number 3 and the tool call is 4, hence 5 for the text. The conversation came with
  // the reply and the turn's id with the progress; both stay with the same turn.
  expect(frames.slice(1)).toMatchObject([
    { phase: 'tool_call', metrics: { activeToolName: 'notes.md', toolCallCount: 1 } },
    {
      seq: 5,
      conversationId: 'one',
      turnId: 'ses_1',
      phase: 'reasoning',
      activeChannel: 'thinking',
      metrics: { completionTokens: 7, ttftMs: 300, decodeTokPerSec: 12.5, latestTokenPreview: 'Let me see' },
      hardware: { backend: 'metal', deviceName: 'M9', gpuResidentMb: 23_617, contextMaxTokens: 4096 },
    },
  ])

  // Another model is chosen; the turn goes on to its end.
  state.selected = 'vantrel/cloud'
  hub.notifySelectedModelChanged(state.selected)
  expect(state.left).toBe(0)
  // The end of the turn brings the farewell that the change of model had put off.
  hub.recordEngineEvent({ kind: 'ended', ending: 'finished', text: '', conversationId: 'one' })
  expect(state.left).toBe(1)
  expect(hub.getLatestFrame()).toBeNull()

  // Nor does a turn that has failed go on.
  state.selected = modelId
  hub.recordEngineEvent({ kind: 'reply', text: 'Half', conversationId: 'one' })
  hub.recordEngineEvent({ kind: 'ended', ending: 'error', text: 'Oops', conversationId: 'one' })
  expect(frames.at(-1)).toMatchObject({ phase: 'error' })
  state.selected = 'vantrel/cloud'
  // The phase is still error here, which must not count as a running turn, so the hub gives up at
  // once.
  hub.notifySelectedModelChanged(state.selected)
  expect(state.left).toBe(2)
  vi.useRealTimers()
})

const counted: InferenceTelemetry = {
  decodeTokPerSec: 50,
  promptTokens: 20,
  cachedTokens: 0,
  cacheHitRate: 0,
  completionTokens: 7,
  reasoningTokens: 7,
  prefillMs: 300,
  decodeMs: 140,
  elapsedMs: 440,
  duzezeActive: false,
  costUsd: 0,
  atMs: 0,
}

test('a question beside all conversations ends with its request', () => {
  const { hub } = watch(qwen4)
  // Progress brings a session but no conversation, and that is how the hub knows a question asked
  // beside them.
  hub.recordStreamProgress(progress)
  expect(hub.buildFrame().phase).toBe('reasoning')
  hub.recordTurnTelemetry({ ...counted, modelId: qwen4 })
  expect(hub.buildFrame().phase).toBe('idle')
})

test('a frame tells where the model runs when it runs elsewhere', () => {
  const { hub, frames } = watch(qwen4)
  const host = { location: 'remote_tailnet', hostId: 'h', hostLabel: 'Tower', backend: 'cuda', gpuName: 'RTX' } as const
  // A change of route is pushed at once, so two calls in a row give two frames.
  hub.setRemoteInferenceRoute({ ...host, rttMs: 4 })
  hub.setRemoteInferenceRoute({ location: 'local', hostId: '', hostLabel: '' })
  const [remote, local] = frames
  expect(remote).toMatchObject({ inferenceHostLabel: 'Tower', networkRttMs: 4, hardware: { backend: 'cuda' } })
  expect(local).toMatchObject({ inferenceLocation: 'local', hardware: { backend: 'metal', deviceName: 'M9' } })
  // The key itself has to be gone; a member that is merely undefined would fail here.
  expect(local).not.toHaveProperty('inferenceHostLabel')
})

test('a pop-out has one window, which the person may close', () => {
  const windows: ShellWindow[] = []
  const told: boolean[] = []
  let mayOpen = false
  const popout = new Popout({
    mayOpen: () => mayOpen,
    onChange: (poppedOut) => told.push(poppedOut),
    open() {
      const events = new Events<{ closed: [] }>()
      // Closing emits the event at once, both when the person closes the window and when the
      // pop-out does.
      const window = Object.assign(events, { focus: () => {}, close: () => events.emit('closed') })
      windows.push(window as unknown as ShellWindow)
      return windows.at(-1)!
    },
  })
  expect(popout.setPoppedOut(true)).toBe(false)
  mayOpen = true
  // The second call finds the window and focuses it, so no other window opens and nothing is
  // announced.
  expect([popout.setPoppedOut(true), popout.setPoppedOut(true)]).toEqual([true, true])
  windows[0]?.close()
  expect([popout.isOpen(), popout.setPoppedOut(true), windows.length]).toEqual([false, true, 2])
  popout.closeIfOpen()
  // The refused request at the start left no trace. The last closing gives one false, not two,
  // because the window is forgotten before its closed event arrives.
  expect(told).toEqual([true, false, true, false])
})
