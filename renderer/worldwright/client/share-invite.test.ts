/*
 * Runs `shareInviteLink` with stubbed browser features and a stubbed desktop program, and checks
 * which way of sharing each case ends in and what a refusal or a change of mind leads to.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { shareInviteLink } from './share-invite.ts'

afterEach(() => void vi.unstubAllGlobals())

const invite = { title: 'Mars', text: 'Join Mars', url: 'https://play.test/j/ABC' }
/**
 * The promise is made on the call, so no rejection is left unhandled while the cases are merely
 * listed.
 */
const fails = (error: unknown) => () => Promise.reject(error)
const clipboard = { writeText: async () => {} }

it.each([
  ['the sheet', { share: async () => {}, clipboard }, { ok: true, method: 'web-share' }],
  [
    'nothing after a change of mind',
    { share: fails(new DOMException('', 'AbortError')), clipboard },
    { ok: false, method: 'web-share', cancelled: true },
  ],
  ['the clipboard after a failure', { share: fails(new Error('No')), clipboard }, { ok: true, method: 'clipboard' }],
  [
    'a refused clipboard',
    { clipboard: { writeText: fails(new Error('No')) } },
    expect.objectContaining({ error: 'No' }),
  ],
  ['no way at all', {}, { ok: false, method: 'none' }],
])('shares a link by %s', async (_, navigator, result) => {
  vi.stubGlobal('navigator', navigator)
  expect(await shareInviteLink(invite)).toEqual(result)
})

it('leaves it to the desktop program where there is one', async () => {
  // A refusal by the program is final: the result stays `native`, and neither the sheet nor the
  // clipboard is tried.
  const shareInvite = vi.fn(async () => ({ ok: false, error: 'Empty invite payload.' }))
  vi.stubGlobal('__VANTREL_WORLDWRIGHT_HOST__', { shareInvite })
  expect(await shareInviteLink(invite)).toEqual({ ok: false, method: 'native', error: 'Empty invite payload.' })
  expect(shareInvite).toHaveBeenCalledWith(invite)
})
