import { Effect } from 'effect'
import { subscription } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'
import { fetchIdeGitStatus } from '../../session/git-changes.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import type { Undone } from '../model/transcript.ts'
import { growingReply } from '../update/events/turn.ts'

/**
 * Reads what has changed in the working folder while the list of it is seen: again when the conversation goes on, after each
 * step of the agent, when a turn was undone, and when somebody comes back to the window, perhaps from a terminal. The host reads
 * the folder of the window in front: what it tells of another one than this window's says nothing here.
 */
export function changedFiles(model: AppModel) {
  const { activeView, authState, backgroundThreads, chatInfoOpen, cwd, focusMode, messages, streaming, undone } = model
  const gen = model.conversationLoadGen
  const isSeen = isSignedInOrLocal(authState) && activeView === 'chat' && chatInfoOpen && !focusMode
  // Others may work there, too.
  const turns = [model, ...Object.values(backgroundThreads).filter((thread) => thread.cwd === cwd)]
  const growing = turns.flatMap((turn) => turn.messages[growingReply(turn)] ?? [])
  const steps = growing.flatMap(({ activity }) => activity.filter(mayChangeFiles))
  const stepsDone = growing.length > 0 ? steps.length : undefined
  const seen = { cwd, gen, messageCount: messages.length, stepsDone, streaming, undone }
  return isSeen && cwd.trim() !== '' && readChangedFiles(seen)
}

const mayChangeFiles = ({ kind, running }: ActivityItem) => !running && (kind === 'command' || kind === 'subagent')

const readChangedFiles = subscription<
  AppMsg<'ChatInfoDiffLoaded'>,
  { cwd: string; gen: number; messageCount: number; stepsDone?: number; streaming: boolean; undone: Undone | null }
>('vantrel/AppChatInfoDiff', (emit, { cwd: shown, stepsDone }) => {
  // A read that is under way may have begun before the last step ended. At rest its answer will do: the host itself looks anew
  // when a turn has ended or was undone, and when somebody comes back.
  const read = Effect.match(fetchIdeGitStatus({ fresh: stepsDone !== undefined }), {
    onSuccess({ cwd, isGitRepo, branch, refusal, files }) {
      if (cwd.trim() !== shown.trim()) return
      const changed = files.map(({ path, additions, deletions }) => ({ path, additions, deletions, patch: null }))
      emit(AppMsg.ChatInfoDiffLoaded({ branch: (isGitRepo && branch.trim()) || refusal || null, files: changed }))
    },
    onFailure: () => emit(AppMsg.ChatInfoDiffLoaded({ branch: null, files: [] })),
  })
  return Effect.andThen(read, Effect.forever(Effect.andThen(comesBack(shown), read)))
})

/** Somebody to the window, or the host to its folder, which may take a moment longer. */
const comesBack = (shown: string) =>
  Effect.callback<void>((resume) => {
    const tell = () => resume(Effect.void)
    addEventListener('focus', tell, { once: true })
    const stop = getIdeBridge()?.onIdeEvent?.((told) => {
      const event = recordOf(told)
      if (event?.kind === 'cwd' && textOf(event.cwd)?.trim() === shown.trim()) tell()
    })
    return Effect.sync(() => {
      removeEventListener('focus', tell)
      stop?.()
    })
  })
