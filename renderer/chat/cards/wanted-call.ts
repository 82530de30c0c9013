import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import type { PendingPermission } from '#shared/contracts/questions.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { type ActivityCategory, describeActivityItem } from '../activity/describe-item.ts'
import { capitalized } from '../activity/step-labels.ts'

/** What an approval is about, in words, and what it is wanted for: files, commands, addresses. */
export interface WantedCall {
  readonly title: string
  readonly targets: readonly string[]
}

type AskingModel = Pick<AppModel, 'messages' | 'subagents'>

/** An approval names the folder that a call leaves its own for; the call itself tells what is to happen there. */
export function wantedCall(
  model: AskingModel,
  { action, message, resources, sessionId }: PendingPermission,
): WantedCall {
  const said = withoutTarget(message.trim(), resources)
  const [, helper] = handover.exec(action) ?? []
  if (helper) {
    const tasks = runningCalls(model, sessionId).filter(({ category }) => category === 'handover')
    const targets = tasks.length > 0 ? tasks.map(({ fullTarget }) => fullTarget) : resources
    return { title: said || `Hand a task to ${capitalized(helper)}?`, targets }
  }
  const call = action === 'external_directory' ? callOutside(model, sessionId, resources) : undefined
  const title = said || (call && titlesOutside[call.category]) || titles[action]
  return {
    title: title || `Allow ${action.replaceAll('_', ' ')}?`,
    targets: call ? [call.fullTarget] : resources,
  }
}

const handover = new RegExp(`^mcp\\.${EXTERNAL_AGENTS}\\.delegate_(\\w+)$`)

/** Notifications tell all in one line; the card shows by itself what something is wanted for. */
const withoutTarget = (message: string, [target]: readonly string[]) =>
  target ? message.replace(`: ${target}`, () => '') : message

function runningCalls({ messages, subagents }: AskingModel, sessionId: string) {
  const subagent = subagents.find(({ id }) => id === sessionId)
  const activity: readonly ActivityItem[] = subagent?.activity ?? messages.findLast(isGrowing)?.activity ?? []
  return activity.map(describeActivityItem).filter(({ running }) => running)
}

/** The one call of the session that can be meant; none when there are several. */
function callOutside(model: AskingModel, sessionId: string, folders: readonly string[]) {
  const calls = runningCalls(model, sessionId).filter(({ category }) => titlesOutside[category])
  const inFolder = calls.filter(({ fullTarget }) =>
    folders.some((folder) => fullTarget.includes(folder.replace(/[\\/]?\*+$/, ''))),
  )
  const [call, ...others] = inFolder.length > 0 ? inFolder : calls
  return others.length === 0 ? call : undefined
}

const isGrowing = ({ activity, streaming }: AppModel['messages'][number]) => streaming && activity.length > 0

const titlesOutside: Readonly<Partial<Record<ActivityCategory, string>>> = {
  read: 'Read a file outside the project folder?',
  search: 'Search outside the project folder?',
  glob: 'List files outside the project folder?',
  edit: 'Change a file outside the project folder?',
  write: 'Write a file outside the project folder?',
  exec: 'Run a command outside the project folder?',
}

/** For requests that say nothing themselves. */
const titles: Readonly<Record<string, string>> = {
  external_directory: 'Work outside the project folder?',
  shell: 'Run this command?',
  read: 'Read this file?',
  edit: 'Change this file?',
  write: 'Write this file?',
  patch: 'Change these files?',
  webfetch: 'Open this page?',
  websearch: 'Search the web?',
}
