/*
 * Decides from the current model what the chat page listens to: the host, the window, keys, timers
 * and, for a signed-in account, the cloud. Conditions put false in place of a subscription that
 * isn't wanted, so a change of the model is what starts and ends them. What they hear mostly comes
 * back as an AppMsg, which may change the model and thereby this list.
 */
import { every, onWindow } from '#platform/page/index.ts'
import { textsTold } from '../../cloud/sync/searchable-chats.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppShape } from '../model/app-shape.ts'
import { lacksOwnServer } from '../model/local-model.ts'
import { AppMsg } from '../model/messages.ts'
import { isChatShown } from '../model/show-conversation.ts'
import { canShowQwen4Viz } from '../model/shown-viz.ts'
import { ownersIn, unsentIn } from '../model/unsent.ts'
import { isOwnTurn } from '../update/events/turn.ts'
import { changedFiles } from './changed-files.ts'
import { accountLive, conversationLive, projectsLive, teamDetailsLive, workspaceLive } from './cloud-live.ts'
import { conversationInFront } from './conversation-in-front.ts'
import { environmentsPresence } from './environments-presence.ts'
import { fileLinks } from './file-links.ts'
import { focusOnReturn } from './focus-on-return.ts'
import { hostEvents } from './host-events.ts'
import { imageEvents } from './image-events.ts'
import { prewarmOnFocus } from './prewarm-on-focus.ts'
import { qwen4VizKeys, shortcutKeys } from './shortcuts.ts'
import { escapeInThread } from './stop-key.ts'
import { placeMemory, unsentKept, unsentWanted } from './unsent.ts'
import { webWorkspace } from './web-workspace.ts'
import { windowTitle } from './window-title.ts'
import { windowWidth } from './window-width.ts'
import { workspaceEvents } from './workspace-events.ts'

const CLOCK_MS = 1000
/**
 * Half as often as the clock, which only passes the time on, while each of these ticks concerns
 * the one watched job.
 */
const JOB_POLL_MS = 2000

/** What the page's program listens to. */
export function appSubscriptions(model: AppModel, { page }: AppShape['props']) {
  const { activeJobId, authAccountId, conversationId, jobs, messages, streaming } = model
  // Subagents and jobs alone keep the clock going; a streaming reply without them doesn't.
  const isAtWork = [...model.subagents, ...jobs].some(isRunning)
  // Only the open job is polled, and only while the info panel shows. Once its status is no longer
  // 'running' this is undefined and the polling falls away.
  const watchedJob = model.chatInfoOpen ? jobs.find((job) => job.id === activeJobId && isRunning(job)) : undefined
  // An account id that is still in the model counts for nothing unless the state is signed in; the
  // empty string then leaves out all the cloud's subscriptions.
  const accountId = model.authState === 'signed_in' ? authAccountId : ''
  // Changes with either counter: 2 and 5 give '2.5'. The dot keeps 1 and 12 apart from 11 and 2.
  const chat = `${model.accountGen}.${model.chatGen}`
  // A locally paired host goes before the account, so machines are looked up even for somebody
  // signed out. With neither, this is empty and nobody asks for them.
  const hostsOf = model.env.localPairedOrigin ?? accountId
  return [
    hostEvents(),
    page.desktop ? workspaceEvents() : !streaming && webWorkspace({ conversationId, messages }),
    focusOnReturn(),
    windowTitle(model),
    // Perhaps somebody has just started it in a terminal.
    lacksOwnServer(model.localModel, model.selectedModel) &&
      onWindow('focus', () => AppMsg.LocalModelClickedReprobeHardware(), { key: 'own server' }),
    page.desktop && conversationInFront({ conversationId, cwd: model.cwd }),
    prewarmOnFocus(),
    shortcutKeys,
    canShowQwen4Viz(model) && qwen4VizKeys,
    // Always, as the press may be older than the turn.
    escapeInThread().as(() => (isChatShown(model) ? AppMsg.Interrupt() : null)),
    imageEvents(),
    fileLinks(),
    windowWidth(),
    // Until then the page isn't where it was.
    !model.placeBefore && placeMemory(placeOf(model)),
    unsentKept({ chat, unsent: unsentIn(model) }),
    (model.unsent === 'wanted' || model.unsent === 'lacks files') &&
      unsentWanted({ chat, owners: ownersIn(model), conversationId }).as(AppMsg.FoundUnsent),
    isAtWork && every('vantrel/AppSubagentClock', CLOCK_MS, () => AppMsg.SubagentClockTick({ now: Date.now() })),
    watchedJob &&
      every(`vantrel/AppJobPoll:${watchedJob.id}`, JOB_POLL_MS, () => AppMsg.JobPollTick({ jobId: watchedJob.id })),
    changedFiles(model),
    hostsOf !== '' && environmentsPresence({ scope: hostsOf }),
    ...(accountId ? cloudSubscriptions(model, accountId) : []),
  ]
}

/**
 * A turn that isn't the page's own is given as an empty id, so the place is then kept by
 * conversation alone.
 */
const placeOf = ({ activeTurnId, conversationId }: AppModel) => ({
  conversationId,
  turnId: isOwnTurn({ activeTurnId }) ? activeTurnId : '',
})

/** Whoever begins to follow an account watches nothing yet, so that comes first. */
function cloudSubscriptions(model: AppModel, accountId: string) {
  const { conversationId, loadingConversationId, sidebarSearchQuery: value, streaming, submitting, tp } = model
  // While a turn runs here the page knows more than the cloud, and what is being loaded is read from there anyway.
  const isSettled = !loadingConversationId && !streaming && !submitting
  // Projects are followed even without an active team, with an empty id, whereas team details and
  // workspace wait for theirs. A search of blanks listens to nothing; otherwise newly told texts
  // send the same search value again, so that its results can take them in.
  return [
    accountLive({ accountId }),
    conversationId !== '' && isSettled && conversationLive({ accountId, id: conversationId }),
    projectsLive({ accountId, id: tp.activeTeamId ?? '' }),
    tp.inspectedTeamId !== null && teamDetailsLive({ accountId, id: tp.inspectedTeamId }),
    tp.activeProjectId !== null && workspaceLive({ accountId, id: tp.activeProjectId }),
    value.trim() !== '' && textsTold().as(() => AppMsg.UpdatedSidebarSearch({ value })),
  ]
}

/**
 * Serves subagents and jobs alike, as it looks at nothing but the status.
 */
const isRunning = ({ status }: { status: string }) => status === 'running'
