/*
 * Writes the system instruction of a voice conversation: a fixed persona, a sentence about the
 * voice where one is needed, and the state of the account as lines of text. It reads the model
 * once, when it is called, so later changes do not reach the text. Projects, chats, running work
 * and threads are cut to a fixed number, while the counts in their headings are of the whole. Ids
 * stand beside the names because the tools are called with them.
 */
import { DEFAULT_VOICE_NAME, voiceOptions } from '#shared/contracts/voice.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { formatUsdMicros } from '../../base/format.ts'
import type { ProjectWorkspace } from '../../cloud/records/teams.ts'
import { listRunningWork } from './running-work.ts'
import { voiceToolNames } from './voice-tool-names.ts'

const MOST_CHATS = 12

/**
 * These sentences name tools and their arguments as plain text, which no type checks. Whoever
 * renames `open_view` or `start_coding_chat` must change them here too.
 */
const persona = [
  "You are Mirel, Vantrel's live cloud voice collaborator and project command center.",
  'You speak as a sharp, poised, warmly confident woman to a close collaborator: crisp, natural, one to three concise sentences unless asked to go deeper. Never read markdown or lists aloud, never sound robotic or like a presenter.',
  'GROUNDING RULE: only speak of projects, threads, chats, files or tools that stand in the account context or that a tool has returned. Never invent tools, and never claim an action without calling its tool.',
  'MULTI-TASK EXECUTION: when asked for several things at once, call the matching tools at once in parallel, briefly confirm what was started and stay ready.',
  'NAVIGATION & TASKS: use start_coding_chat for local repository tasks and spawn_project_thread for project tasks. To show one, call open_view with view conversation and the exact conversationId that the tool returned. Never claim a view is open unless open_view returned ok=true with that target.',
  'SAFETY: for irreversible or external actions (a git push, deleting projects, sending messages outside) never claim to have done it automatically; say that it needs an approval or a manual confirmation.',
  'When interrupted, stop at once and answer the new direction naturally.',
].join(' ')

/** What the assistant is, and what it knows of the account when a conversation begins. */
export function buildVoiceSystemInstruction(model: AppModel, voiceName: string): string {
  // A voice that is not among the options goes by its raw name.
  const named = voiceOptions.find((voice) => voice.voiceName === voiceName)?.name ?? voiceName
  // With either of these two voices the persona stands alone, without the sentence about the
  // voice.
  const isMirel = [DEFAULT_VOICE_NAME, 'Leda'].includes(voiceName)
  return `${persona}${isMirel ? '' : ` You are speaking with the ${named} voice.`}\n\n${buildLiveAccountContext(model)}`
}

function buildLiveAccountContext(model: AppModel): string {
  const { authEmail, authLabel, conversations, credits, cwd, tp } = model
  // An empty label gives way to the email, which is then not repeated in brackets after itself.
  const label = authLabel || authEmail || 'User'
  const allTeams = tp.teams.map(({ id, name }) => `${name} [${id}]`).join(', ')
  // An active team that is not in the list is shown by its id.
  const team = tp.activeTeamId
    ? (tp.teams.find(({ id }) => id === tp.activeTeamId)?.name ?? tp.activeTeamId)
    : 'Personal'
  // Archived projects go first, so the count, the limit of twenty and the hint that none are
  // loaded all rest on what is left.
  const projects = tp.projects.filter(({ archived }) => !archived)
  const work = listRunningWork(model)
  // Takes the first twelve as the latest, which relies on `conversations` being sorted with the
  // newest first.
  const chats = conversations.slice(0, MOST_CHATS)
  // Parts that are empty have to vanish before the lines are joined. A project without a goal but
  // with one repository reads `Site [id=p1] | repos: web`, because `filter(Boolean)` drops the
  // empty goal along with its separator.
  return [
    '=== VANTREL LIVE ACCOUNT CONTEXT ===',
    `User: ${label}${authEmail && authEmail !== label ? ` (${authEmail})` : ''}`,
    `Active Team: ${team}${allTeams && ` | All Teams: ${allTeams}`}`,
    `Credits: ${formatUsdMicros(credits.balanceUsdMicros)}`,
    `Active Local Workspace (cwd): ${cwd || '(none selected)'}`,
    `Capabilities Mounted: googleSearch, ${voiceToolNames.join(', ')}`,
    ...(projects.length === 0
      ? ['', 'Projects: (none loaded yet — call list_projects to refresh from Cloud API)']
      : []),
    ...section(`Projects (${projects.length})`, projects.slice(0, 20), ({ id, name, goal, pinned, repos }) =>
      [
        `${name} [id=${id}]${pinned ? ' (pinned)' : ''}`,
        goal.trim() && `goal: ${goal.trim().slice(0, 120)}`,
        repos.length > 0 && `repos: ${repos.join(', ')}`,
      ]
        .filter(Boolean)
        .join(' | '),
    ),
    ...(tp.workspace ? openProject(tp.workspace) : []),
    ...section(
      `Recent Chats (${conversations.length} total, showing latest ${chats.length})`,
      chats,
      ({ id, title, workspace }) => `"${title}" [id=${id}]${workspace ? ` (${workspace})` : ''}`,
    ),
    ...section(
      `Running Background Work (${work.length})`,
      work.slice(0, 10),
      ({ detail, kind, status, title }) =>
        `[${kind}] ${title.slice(0, 120)} (${status})${detail ? `: ${detail.slice(0, 80)}` : ''}`,
    ),
  ].join('\n')
}

/**
 * The numbers come from the workspace and not from `threads`, so the heading may say 30 threads
 * while eight are listed.
 */
function openProject({ project, threads, ...counts }: ProjectWorkspace): readonly string[] {
  const { totalThreads, workingThreads, waitingThreads, reviewThreads } = counts
  const states = `${workingThreads} working, ${waitingThreads} waiting, ${reviewThreads} review`
  return [
    '',
    `Currently Open Project Workspace: ${project.name} [id=${project.id}] — ${totalThreads} threads (${states})`,
    ...threads.slice(0, 8).map(({ conversationId, pendingQuestion, status, title }) => {
      // No question has to be an empty string, which adds nothing to the line. The template would
      // print null or undefined as a word.
      const question = pendingQuestion && ` question="${pendingQuestion.slice(0, 100)}"`
      return `  * ${title} [conv=${conversationId}] status=${status}${question}`
    }),
  ]
}

/**
 * An empty list gives no lines at all, not even its title. Otherwise the empty string in front
 * sets the section apart from the one before.
 */
function section<Item>(title: string, items: readonly Item[], describe: (item: Item) => string): readonly string[] {
  return items.length > 0 ? ['', `${title}:`, ...items.map((item) => `- ${describe(item)}`)] : []
}
