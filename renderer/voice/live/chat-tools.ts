/*
 * Defines the tools a voice model can call to look at chats and the workspace, start coding work
 * and move the page. A `run` gets unchecked arguments, the app model and `begun`, whose first
 * entry serves as the fallback chat. It describes actions and leaves them to its caller: a prompt
 * to send comes back as `chat`, a chat still to be read as `reads`, and page changes as
 * `messages`. Workspace inspections are looked up in a table by action, ask the host, and come
 * back in one common shape.
 */
import { Effect } from 'effect'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { countOf, formatUsdMicros } from '../../base/format.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'
import { heldChat } from './coding-chats.ts'
import { findVoiceConversation, findVoiceProject, listVoiceConversations, type NamedChat } from './find-named.ts'
import { tellChat } from './read-chat.ts'
import { listRunningWork } from './running-work.ts'
import { boolean, failed, parameters, string, type VoiceTool, type VoiceToolResult } from './tool.ts'

/**
 * In characters. It bounds the content of a file and a whole diff, also one put together from
 * several files.
 */
const LONGEST_TEXT = 4000
/** More would leave each too short to tell anything. */
const MOST_PATCHES = 20

/** Chats, what runs at the moment, the open folder, and where the page stands. */
export const chatTools: readonly VoiceTool[] = [
  {
    name: 'list_recent_conversations',
    description: "List or search recent chat conversations in the user's account by title or workspace.",
    parameters: parameters({
      query: string('Optional substring filter over conversation titles or paths.'),
      limit: { type: 'NUMBER', description: 'Max conversations to return (default 12).' },
    }),
    run: ({ query, limit }, model, begun) => {
      // The arguments come from the model, so they may be absent or of another type. An empty
      // query is contained in every text and so lists all chats.
      const wanted = trimmedTextOf(query)?.toLowerCase() ?? ''
      // Title and path are joined by a line break, so a query without one can't match across the
      // end of the title and the start of the path.
      const found = listVoiceConversations(model, begun).filter(({ cwd, title }) =>
        `${title}\n${cwd}`.toLowerCase().includes(wanted),
      )
      // Rounds and keeps the limit from 1 to 30: 7.6 gives 8, 0 gives 1, 100 gives 30, and no
      // number gives 12. `total` still counts all that were found, so the model can tell that the
      // list was cut.
      const most = Math.max(1, Math.min(30, Math.round(numberOf(limit) ?? 12)))
      return {
        title: wanted ? `Searched chats: “${wanted}”` : 'Listed recent chats',
        summary: `${countOf(found.length, 'chat')} found`,
        result: {
          total: found.length,
          lastDispatchedConversationId: begun[0]?.id ?? null,
          conversations: found.slice(0, most),
        },
      }
    },
  },
  {
    name: 'read_conversation',
    description: 'Read recent turns from a specific past conversation by ID or title match.',
    parameters: parameters({ conversation: string('Conversation ID or partial title to look up.') }, ['conversation']),
    run: ({ conversation }, model, begun) => {
      const chats = listVoiceConversations(model, begun)
      const called = textOf(conversation) ?? ''
      // The failure below is left for when nothing matches and no chat has been begun.
      const found = findVoiceConversation(chats, called) ?? begun[0]
      if (!found) return noChat('Read conversation failed', chats, called)
      const here = heldChat(model, found.id)
      // Messages that the page holds are told right away. A chat that isn't held, or is held
      // without messages, is handed back in `reads` instead.
      if (here && here.messages.length > 0) return tellChat(found, here)
      return { title: `Read “${found.title}”`, summary: '', reads: found }
    },
  },
  {
    name: 'start_coding_chat',
    description:
      "Start a new coding agent task in the local Vantrel Desktop workspace (or send a follow-up prompt into an existing conversation) so the coding agent executes it in parallel. Returns { conversationId, title } which you can pass to open_view(view='conversation', target=conversationId) or read_conversation. You are told when it has ended.",
    parameters: parameters(
      {
        prompt: string('Actionable coding or engineering prompt for the Vantrel coding agent.'),
        conversationId: string('Optional existing conversation ID to continue; omit to create a new chat.'),
        openOnScreen: boolean(
          'Set true to immediately switch Desktop to this coding chat so the user can watch it stream live (default false).',
        ),
      },
      ['prompt'],
    ),
    // The checks go from cheap to specific: a prompt, then the right to start a chat, then the
    // state of the chat to continue. Nothing is sent here; the accepted prompt goes back in
    // `chat`.
    run: ({ prompt: asked, conversationId, openOnScreen }, model, begun) => {
      const prompt = trimmedTextOf(asked)
      if (!prompt) return failed('Coding task failed', 'Prompt is required.')
      const refusal = refuseChat(model)
      if (refusal) return failed('Coding task failed', refusal)
      const known = findVoiceConversation(listVoiceConversations(model, begun), textOf(conversationId) ?? '')
      // A second prompt has to wait while the first is still being submitted. A chat that has
      // taken its prompt doesn't refuse another here.
      if (known && heldChat(model, known.id)?.submitting) {
        return failed('Coding task failed', 'That chat is still taking its last prompt. Try again in a moment.')
      }
      // Just the title is cut to 48 characters. The prompt itself goes on whole.
      return {
        title: `Coding task: ${prompt.slice(0, 48)}`,
        summary: '',
        chat: { prompt, conversationId: known?.id ?? '', openOnScreen: openOnScreen === true },
      }
    },
  },
  {
    name: 'inspect_local_workspace',
    description:
      "Inspect the active local repository on the user's Desktop machine (git status, git diff, directory listing, file search, or reading a file snippet).",
    parameters: parameters(
      {
        action: {
          type: 'STRING',
          enum: ['git_status', 'git_diff', 'list_dir', 'search_files', 'read_file'],
          description: 'Which read-only local workspace inspection to run.',
        },
        path: string('Relative path for read_file, list_dir, or git_diff.'),
        query: string('Search query for search_files.'),
      },
      ['action'],
    ),
    run: ({ action, path: asked, query }) => {
      const path = trimmedTextOf(asked) ?? ''
      const name = trimmedTextOf(action) ?? ''
      // The action is looked up before the bridge is checked, so an unknown name is reported as
      // such in a browser too.
      const inspect = inspections[name]
      if (!inspect) {
        const error = `Unsupported inspect_local_workspace action: ${name}`
        return { title: `Unknown inspect action: ${name}`, summary: 'Unsupported action', error }
      }
      if (!getIdeBridge()) {
        return failed(`Local workspace (${name})`, 'Local workspace tools require Vantrel Desktop.')
      }
      // A model often puts the words into the wrong field, so a search without a query looks for
      // the path: a path of "src/app" alone searches for "src/app".
      const wanted = trimmedTextOf(query) ?? path
      const title = inspect.titleOf(inspect.looksFor ? wanted : path)
      // `ok`, `error` and `summary` are taken out, and the model gets the remaining fields as its
      // result. A refusal by the host becomes a failed result under the same title.
      return Effect.map(inspect.ask(path, wanted), ({ ok, error, summary, ...result }) =>
        ok ? { title, summary, result } : failed(title, error ?? 'It could not be read.'),
      )
    },
  },
  {
    name: 'get_running_work',
    description:
      'Check currently running background coding subagents, shell jobs, active directory, and credit balance.',
    run: (_, model) => {
      // Taken from the page's own model, without asking the host. The same list gives both the
      // count in the summary and the details in the result.
      const runningWork = listRunningWork(model)
      return {
        title: 'Checked running work',
        summary:
          runningWork.length > 0 ? countOf(runningWork.length, 'active task') : 'No background jobs currently running',
        result: { cwd: model.cwd, credits: formatUsdMicros(model.credits.balanceUsdMicros), runningWork },
      }
    },
  },
  {
    name: 'open_view',
    description:
      "Navigate the Vantrel Desktop UI to a specific project, coding chat/conversation, projects list, teams, settings, or voice view while keeping the live voice call connected. To open a coding chat or project thread you started, pass view='conversation' and target='<conversationId>'.",
    parameters: parameters(
      {
        view: {
          type: 'STRING',
          enum: ['chat', 'projects', 'project', 'conversation', 'teams', 'settings', 'voice'],
          description: 'Target view to open.',
        },
        target: string(
          "Project name/ID (when view='project') or exact conversationId/title (when view='conversation' or 'chat').",
        ),
      },
      ['view'],
    ),
    run: ({ view, target }, model, begun) => {
      const called = trimmedTextOf(target) ?? ''
      // Builds the common answer for every view. The messages are returned in the order in which
      // they are given.
      const opened = (name: string, ...messages: AppMsg[]): VoiceToolResult => ({
        title: `Opened ${name}`,
        summary: 'Switched Desktop view (voice still live)',
        result: { opened: name },
        messages,
      })
      if (view === 'project') {
        const project = findVoiceProject(model, called)
        if (!project) return failed(`Open project: ${called}`, `Project “${called}” not found.`)
        return opened(project.name, AppMsg.TpOpenedProject({ projectId: project.id }))
      }
      // Both views look for a chat first, but differ when there is none: `conversation` fails with
      // suggestions, while `chat` goes on to the plain chat view further down.
      if (view === 'conversation' || view === 'chat') {
        const chats = listVoiceConversations(model, begun)
        const found = findVoiceConversation(chats, called) ?? begun[0]
        if (found) {
          // Settings are closed first, then the chat is selected.
          const messages = [AppMsg.ClosedSettings(), AppMsg.SelectedConversation({ id: found.id })]
          const result = { opened: 'conversation', conversationId: found.id, title: found.title }
          // `result` stands behind the spread on purpose of order: it replaces the plain one from
          // `opened`, so the model learns the id and title and can use the id in its next call.
          return { ...opened(`“${found.title}”`, ...messages), targetConversationId: found.id, result }
        }
        if (view === 'conversation') return noChat('Open conversation failed', chats, called)
      }
      if (view === 'projects') return opened(view, AppMsg.TpOpenedProjects())
      if (view === 'teams') return opened(view, AppMsg.TpOpenedTeams())
      if (view === 'settings') return opened(view, AppMsg.RequestedOpenSettings())
      // The call stands beside the composer.
      if (view === 'chat' || view === 'voice') return opened(view, AppMsg.TpBackToChat())
      // Reached for a view outside the list in the schema, or for none at all. The schema is a
      // request to the model, so the value is still checked here.
      return failed('Open view', `There is no view “${textOf(view) ?? ''}”.`)
    },
  },
]

/** Why no chat can begin here. */
function refuseChat({ authState, selectedModel }: AppModel): string | null {
  // Someone signed in may use any model. Without an account, `local_only` is enough just for a
  // model that needs no cloud login, and every other state is asked to log in.
  if (authState === 'signed_in') return null
  if (authState !== 'local_only') return 'Log in to Vantrel (or select a local model) to start a coding chat.'
  const isLocal = shouldBypassCloudAuthForSubmit(selectedModel)
  return isLocal ? null : 'Log in to run cloud models, or switch to a local model.'
}

interface Inspection {
  /** Of a path, which may be empty, or of what is looked for. */
  readonly titleOf: (path: string) => string
  /** Its title names what is looked for in place of the path. */
  readonly looksFor?: boolean
  /**
   * Gets both values, and each inspection takes what it needs. `query` has already fallen back to
   * the path when the model gave none.
   */
  readonly ask: (path: string, query: string) => Effect.Effect<Inspected>
}

/**
 * What each inspection has in common. Further fields of the host's answer travel along at run time
 * and reach the model.
 */
interface Inspected {
  readonly ok: boolean
  readonly error?: string
  readonly summary: string
}

const inspections: Readonly<Record<string, Inspection>> = {
  git_status: {
    titleOf: () => 'Checked git status',
    // A branch "main" in "/work/app" gives "Branch main in /work/app". Without a branch the
    // summary is just "Checked".
    ask: () =>
      Effect.map(askHost('ideGitStatus'), (answer) => ({
        ...answer,
        summary: answer.git?.branch ? `Branch ${answer.git.branch} in ${answer.git.cwd}` : 'Checked',
      })),
  },
  git_diff: {
    titleOf: (path) => (path ? `Git diff: ${path}` : 'Checked git diff'),
    // With a path it asks for that one diff. Without one it collects the diffs of the changed
    // files.
    ask: (path) => (path ? diffOf(path) : diffOfAll),
  },
  list_dir: {
    titleOf: (path) => `Listed ${path || 'workspace root'}`,
    ask: (relDir) =>
      Effect.map(askHost('ideListDir', { relDir }), (answer) => ({
        ...answer,
        summary: `${answer.entries?.length ?? 0} entries`,
      })),
  },
  search_files: {
    titleOf: (query) => `Searched files: ${query}`,
    looksFor: true,
    ask: (_, query) =>
      Effect.map(askHost('ideSearchFiles', { query }), (answer) => ({
        ...answer,
        summary: `${answer.files?.length ?? 0} matches`,
      })),
  },
  read_file: {
    titleOf: (path) => `Read ${path || 'file'}`,
    ask: (relPath) =>
      Effect.map(askHost('ideReadFile', { relPath }), (answer) => {
        // Cut before the summary is made, so 10,000 characters are told as "4000 chars loaded".
        // Content that is absent or empty gives the other summary.
        const content = textOf(answer.content)?.slice(0, LONGEST_TEXT)
        // `content` follows the spread so that the cut text replaces the whole one.
        return { ...answer, content, summary: content ? `${content.length} chars loaded` : 'Empty or missing file' }
      }),
  },
}

/**
 * The patch is taken out of the answer and comes back shortened as `diff`, so the model doesn't
 * get it twice.
 */
const diffOf = (path: string) =>
  Effect.map(askHost('ideGitDiff', { path }), ({ ok, error, patch = '' }) => tellDiff({ ok, error, path }, patch))

/** All that has changed: every file by its name, and as much of each as there is room for. */
const diffOfAll = Effect.gen(function* () {
  const { ok, error, git } = yield* askHost('ideGitStatus')
  const files = git?.files ?? []
  // The room is shared evenly: 3 files get 1333 characters each, and 50 files get 200 each for the
  // first 20. The inner maximum keeps an unchanged workspace from dividing by zero.
  const room = Math.floor(LONGEST_TEXT / Math.max(1, Math.min(files.length, MOST_PATCHES)))
  // A file whose diff brings no patch adds an empty piece and doesn't stop the others. Files
  // beyond the first 20 get no patch.
  const patches = yield* Effect.forEach(files.slice(0, MOST_PATCHES), ({ path }) =>
    Effect.map(askHost('ideGitDiff', { path }), ({ patch = '' }) => patch.slice(0, room)),
  )
  // `git` is passed along, so files without a patch are still named. The line breaks between
  // pieces can exceed the limit slightly, 20 times 200 plus 19 making 4019, and `tellDiff` cuts
  // that off.
  const told = tellDiff({ ok, error, path: null, git }, patches.join('\n'))
  // Counts files in place of lines. Changed files may bring no patch at all, and the summary from
  // `tellDiff` would then call the tree clean.
  return files.length > 0 ? { ...told, summary: countOf(files.length, 'changed file') } : told
})

function tellDiff<Answer extends { readonly ok: boolean }>(answer: Answer, patch: string) {
  // The last cut, which holds for one file as well as for many. The lines in the summary are
  // counted after it.
  const diff = patch.slice(0, LONGEST_TEXT)
  return { ...answer, diff, summary: diff ? countOf(diff.split('\n').length, 'diff line') : 'Working tree clean' }
}

/**
 * Offers up to eight chats along with the failure, so the model can try again with a title or id
 * that exists. The wording depends on whether it had named one.
 */
const noChat = (title: string, chats: readonly NamedChat[], called: string) =>
  failed(title, called.trim() ? `No conversation matched “${called}”.` : 'Specify a conversation title or ID.', {
    availableConversations: chats.slice(0, 8),
  })
