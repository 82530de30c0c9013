/*
 * Checks which clicks and keystrokes evaluateComputerUseAction lets through on a made-up screen of
 * two overlapping windows. The cases go through decide, which lays its arguments over a request
 * that would be allowed, and gives back the id of the window hit or the text of the refusal. A
 * case therefore names just what differs from the allowed click.
 */
import { expect, test } from 'vitest'
import { type ComputerUseRequest, evaluateComputerUseAction } from './computer-use.ts'

const bounds = { x: 0, y: 0, width: 100, height: 100 }
const editor = { windowId: 1, ownerPid: 10, ownerName: 'Editor', zOrder: 1, bounds, onActiveSpace: true }
/**
 * Has the lower zOrder, so it lies in front and covers the editor from x 0 to 49.
 */
const chat = {
  windowId: 2,
  ownerPid: 20,
  ownerName: 'Chat',
  zOrder: 0,
  bounds: { ...bounds, width: 50 },
  onActiveSpace: true,
}

const click = { sessionId: 's', action: 'click', targetPid: 10, x: 99, y: 0 } as const
/**
 * An age of 800 just passes the usual 800 ms window. The editor stands first in the list although
 * the chat is in front, so the order has to come from zOrder.
 */
const quiet = { secureEventInputEnabled: false, lastHumanHidAgeMs: 800, windowsFrontToBack: [editor, chat] }

function decide(
  proposal: Partial<ComputerUseRequest['proposal']>,
  snapshot: Partial<ComputerUseRequest['snapshot']> = {},
  rest: Partial<ComputerUseRequest> = {},
) {
  const decision = evaluateComputerUseAction({
    proposal: { ...click, ...proposal },
    snapshot: { ...quiet, ...snapshot },
    grantedPids: new Set([10]),
    sessionHaloActive: true,
    ...rest,
  })
  return decision.allowed ? decision.hitWindowId : decision.detail
}

test('an agent may click where nothing lies above the window that it was allowed', () => {
  expect(decide({})).toBe(1)
  expect(decide({ x: 49 })).toBe('Refused (foreign_overlay_above_granted): PID 10 occluded by "Chat" (PID 20).')
  expect(decide({ x: 100 })).toBe('Refused: (100, 0) is outside granted windows for PID 10.')
  // Covers x 50 to 149, so at x 9 there is only the chat, with nothing of PID 10 behind it.
  const beside = { ...editor, bounds: { ...bounds, x: 50 } }
  expect(decide({ x: 9 }, { windowsFrontToBack: [beside, chat] })).toBe('Refused: (9, 0) hit "Chat" (PID 20), not 10.')
  expect(decide({ x: undefined })).toContain('requires finite (x, y)')
})

test('it may type only into the window in front', () => {
  expect(decide({ action: 'type' })).toBe('Refused: keyboard targets PID 10; frontmost is PID 20 ("Chat").')
  expect(decide({ action: 'key' }, { windowsFrontToBack: [editor] })).toBe(1)
})

test.each([
  [{ focusedElementRole: ' AXSecureTextField' }, {}, 'password prompt active'],
  [{ secureInputPid: 7 }, {}, 'password prompt active'],
  [{ lastHumanHidAgeMs: 799 }, {}, 'human HID input 799 ms ago (< 800 ms window)'],
  [{ lastHumanHidAgeMs: 99 }, { minHumanIdleWindowMs: 50 }, '(< 100 ms window)'],
  [{}, { grantedPids: new Set([20]) }, 'PID 10 lacks Computer Use consent for "s"'],
  [{}, { sessionHaloActive: false }, 'indicator inactive'],
  [{ windowsFrontToBack: [chat] }, {}, 'has no visible window bounds'],
  [{ windowsFrontToBack: [{ ...editor, onActiveSpace: false }, chat] }, {}, 'on another Space'],
])('it keeps still: %o %o', (snapshot, rest, reason) => {
  expect(decide({}, snapshot, rest)).toContain(reason)
})
