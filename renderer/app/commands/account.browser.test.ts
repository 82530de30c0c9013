/*
 * Runs the sign-out work against a cloud whose saving the test holds open, and fires a
 * page-leaving event in the meantime. The messages posted to the host show the order: the
 * announcement comes before anything is stored, and the logout follows as soon as the event fires,
 * without waiting for the turns.
 */
import { Effect, Layer } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CloudSync, withoutCloudSync } from '../../cloud/sync/cloud-sync.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { SignOut } from '../model/commands/account.ts'
import { accountCommands } from './account.ts'

test.each(['beforeunload', 'pagehide'])(
  'whoever leaves the page while their turns are stored has logged out: %s',
  async (type) => {
    const posted = vi.fn()
    hostGlobals.__vxDesktopPostMessage = posted
    onTestFinished(() => void delete hostGlobals.__vxDesktopPostMessage)
    const stored = Promise.withResolvers<boolean>()
    const forget = vi.fn()
    const saveAssistantTurn = vi.fn(() => stored.promise)
    const cloud = Layer.effect(
      CloudSync,
      Effect.map(CloudSync, (none) => ({ ...none, forget, saveAssistantTurn })),
    ).pipe(Layer.provide(withoutCloudSync))
    const turn = { conversationId: 'c', turnId: 't', text: 'Half', activity: [], errorText: '', ending: '', cwd: '/' }
    const { work } = SignOut({ turns: [turn] })
    const isDone = Effect.runPromise(Effect.provide(work as Effect.Effect<void>, Layer.provide(accountCommands, cloud)))
    await vi.waitFor(() => expect(saveAssistantTurn).toHaveBeenCalled())
    expect(posted.mock.calls).toEqual([[{ method: 'announceLogout' }]])
    // Saving is still pending here, so this logout can only come from the listener that the
    // command has put on the window.
    dispatchEvent(new Event(type))
    expect(posted.mock.calls.slice(1)).toEqual([[{ method: 'authLogout' }]])
    stored.resolve(true)
    await isDone
    expect(forget).toHaveBeenCalled()
  },
)
