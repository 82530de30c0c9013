/*
 * Carries out what reaches beyond the app's model: messages to the host, stored lists, theme,
 * focus, scrolling, the composer and the cloud's sync. Commands that need elements of the page
 * hand their work to `onceDrawn`, so that what the same update has brought can be found. Such a
 * command ends once the work is scheduled, not once it is done.
 */
import { Effect, Layer } from 'effect'
import { afterDraw } from '#platform/page/index.ts'
import { rememberMessageStats } from '../../base/message-stats.ts'
import { writeStoredStringList } from '../../base/stored-lists.ts'
import { CloudSync } from '../../cloud/sync/cloud-sync.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'
import { prefillComposer, pushComposerAttachments, returnSubmittedDraft } from '../../session/composer-bridge.ts'
import { followThreadScroll } from '../../session/follow-thread.ts'
import { applyColorTheme } from '../../ui/tokens/color-theme.ts'
import * as page from '../model/commands/page.ts'

/** Tells the host, this browser and the elements of the page what handlers have decided. */
export const pageCommands = Layer.mergeAll(
  page.PostToHost.layer((message) => Effect.sync(() => void postDesktopMessage(message))),
  page.SavePreferences.layer((preferences) => Effect.asVoid(askHost('ideSetPreferences', preferences))),
  page.StoreList.layer(({ key, list }) => Effect.sync(() => writeStoredStringList(key, list))),
  page.ApplyTheme.layer(({ id }) => Effect.sync(() => applyColorTheme(id))),
  page.RememberStats.layer(({ conversationId, text, stats }) =>
    Effect.sync(() => rememberMessageStats(conversationId, text, stats)),
  ),

  // Called without arguments, a command has none.
  page.FocusComposer.layer(({ force = false } = {}) => onceDrawn(() => focusInput(force))),
  page.FocusField.layer(({ testId, select }) => onceDrawn(() => focusField(testId, select === true))),
  page.FocusChat.layer(({ id }) => onceDrawn(() => focusField(rowOf(id), false))),
  page.FocusNextChat.layer(({ id }) =>
    Effect.suspend(() => {
      // The rows are read now and not after the draw, since the row of `id` may be gone by then
      // and its successor couldn't be told.
      const ids = [...document.querySelectorAll<HTMLElement>(CHAT_ROWS)].map(({ dataset }) => dataset.testid)
      // With rows a, b and c, b gives c. After c there is nothing, so the button for a new chat
      // gets the focus. An id without a row has index -1, which gives the first row.
      const next = ids[ids.indexOf(rowOf(id)) + 1] ?? 'app-new-chat'
      return onceDrawn(() => focusField(next, false))
    }),
  ),
  page.RevealElement.layer(({ testId }) => onceDrawn(() => revealElement(testId))),
  page.FollowThread.layer(() => onceDrawn(followThreadScroll)),

  page.PrefillComposer.layer(({ text, append }) => onceDrawn(() => void prefillComposer(text, append))),
  page.ReplaceAttachments.layer(({ attachments }) =>
    Effect.sync(() => void pushComposerAttachments(attachments, { replace: true })),
  ),
  page.ReturnSubmittedDraft.layer(({ prompt, replace } = {}) =>
    Effect.sync(() => returnSubmittedDraft(prompt, { replace })),
  ),

  page.StreamDelta.layer((delta) =>
    CloudSync.use((cloud) =>
      Effect.sync(() =>
        delta.kind === 'end'
          ? cloud.discardStreamDeltas(delta.conversationId)
          : cloud.bufferStreamDelta(delta.conversationId, delta.turnId, delta.kind, delta.text),
      ),
    ),
  ),
  page.RefreshCloud.layer(() => CloudSync.use((cloud) => Effect.sync(() => cloud.refresh()))),
  page.ForgetCloudAccess.layer(() => CloudSync.use((cloud) => Effect.sync(() => cloud.forget()))),
)

/**
 * Has to match what `rowOf` builds, or `FocusNextChat` no longer finds its place in the list.
 */
const CHAT_ROWS = '[data-testid^="app-sidebar-conv-"][data-testid$="-hit"]'
const rowOf = (id: string) => `app-sidebar-conv-${id}-hit`

/**
 * The effect doesn't wait for `act`, and nothing that `act` returns comes back through it.
 */
const onceDrawn = (act: () => void) => Effect.sync(() => afterDraw(act))

/** Some parts of the page come a moment later, when the host has told of them. */
function revealElement(testId: string, patienceMs = 2000) {
  const element = elementOf(testId)
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
  // An absent element is looked for again every 50 ms, with 50 less patience each time: 2000
  // allows 40 further tries, then it is given up without a word. `nearest` leaves the page where
  // it is if the element is already in view.
  if (element) element.scrollIntoView({ behavior: isStill ? 'instant' : 'smooth', block: 'nearest' })
  else if (patienceMs > 0) setTimeout(() => revealElement(testId, patienceMs - 50), 50)
}

const elementOf = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)

/** Wherever the person types now: the composer, or the form with which they sign in. */
function focusInput(force: boolean) {
  // Moving the focus could cost the person the text they have marked, so only `force` goes over a
  // selection. Without a selection object the comparison gives false, and the focus moves.
  const isSelecting = getSelection()?.isCollapsed === false
  if (isSelecting && !force) return
  // The first that exists wins, so the sign-in fields matter only while there is no composer.
  const input = elementOf('app-input') ?? elementOf('login-code-input') ?? elementOf('login-email-input')
  if (input !== document.activeElement) input?.focus({ preventScroll: true })
}

function focusField(testId: string, select: boolean) {
  const field = elementOf(testId)
  field?.focus({ preventScroll: true })
  // Only an `input` has its text selected. A row or a text area gets the focus alone.
  if (select && field instanceof HTMLInputElement) field.select()
}
