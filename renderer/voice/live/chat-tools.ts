import { Effect } from 'effect'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { countOf, formatUsdMicros } from '../../base/format.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { heldChat } from './coding-chats.ts'
import { findChat, findProject, listChats, type NamedChat } from './find-named.ts'
import { tellChat } from './read-chat.ts'
import { listRunningWork } from './running-work.ts'
import { boolean, failed, parameters, string, type ToolResult, type VoiceTool } from './tool.ts'

const LONGEST_TEXT = 4000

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
      const wanted = trimmedTextOf(query)?.toLowerCase() ?? ''
      const found = listChats(model, begun).filter(({ cwd, title }) =>
        `${title}\n${cwd}`.toLowerCase().includes(wanted),
      )
      const most = Math.max(1, Math.min(30, Math.round(numberOf(limit) ?? 12)))
      return {
        title: wanted ? `Searched chats: “${wanted}”` : 'Listed recent chats',
        summary: `${found.length} found`,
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
      const chats = listChats(model, begun)
      const called = textOf(conversation) ?? ''
      const found = findChat(chats, called) ?? begun[0]
      if (!found) return noChat(chats, called)
      const here = heldChat(model, found.id)
      if (here && here.messages.length > 0) return tellChat(found, here)
      return { title: `Read “${found.title}”`, summary: '', reads: found }
    },
  },
  {
    name: 'start_coding_chat',
    description:
      'Start a new coding agent task in the local Vantrel Desktop workspace (or send a follow-up prompt into an existing conversation) so the coding agent executes it in parallel. Returns its conversationId. You are told when it has ended.',
    parameters: parameters(
      {
        prompt: string('Actionable coding or engineering prompt for the Vantrel coding agent.'),
        conversationId: string('Optional existing conversation ID to continue; omit to create a new chat.'),
        openOnScreen: boolean('Set true to switch to this coding chat so the user can watch it (default false).'),
      },
      ['prompt'],
    ),
    run: ({ prompt: asked, conversationId, openOnScreen }, model, begun) => {
      const prompt = trimmedTextOf(asked)
      if (!prompt) return failed('Coding task', 'Prompt is required.')
      const refusal = refuseChat(model)
      if (refusal) return failed('Coding task', refusal)
      const known = findChat(listChats(model, begun), textOf(conversationId) ?? '')
      if (known && heldChat(model, known.id)?.submitting) {
        return failed('Coding task', 'That chat is still taking its last prompt. Try again in a moment.')
      }
      return {
        title: `Coding task: ${prompt.slice(0, 48)}`,
        summary: `Running in ${model.cwd || 'workspace'}`,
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
      const inspect = inspections[name]
      if (!inspect) return failed('Inspect workspace', `Unsupported inspect_local_workspace action: ${name}`)
      const wanted = trimmedTextOf(query) ?? path
      const title = `${inspect.title} ${inspect.looksFor ? `“${wanted}”` : path}`.trim()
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
      const runningWork = listRunningWork(model)
      return {
        title: 'Checked running work',
        summary: runningWork.length > 0 ? countOf(runningWork.length, 'active task') : 'Nothing runs',
        result: { cwd: model.cwd, credits: formatUsdMicros(model.credits.balanceUsdMicros), runningWork },
      }
    },
  },
  {
    name: 'open_view',
    description:
      'Show a project, a coding chat, the projects list, the teams, the settings or the voice view, while the live voice call goes on. To open a chat or project thread that you started, pass view=conversation and its conversationId as target.',
    parameters: parameters(
      {
        view: {
          type: 'STRING',
          enum: ['chat', 'projects', 'project', 'conversation', 'teams', 'settings', 'voice'],
          description: 'Target view to open.',
        },
        target: string("Project name/ID (when view='project') or conversationId/title (when view='conversation')."),
      },
      ['view'],
    ),
    run: ({ view, target }, model, begun) => {
      const called = trimmedTextOf(target) ?? ''
      const opened = (name: string, ...messages: AppMsg[]): ToolResult => ({
        title: `Opened ${name}`,
        summary: 'The call goes on',
        result: { opened: name },
        messages,
      })
      if (view === 'project') {
        const project = findProject(model, called)
        if (!project) return failed('Open project', `Project “${called}” not found.`)
        return opened(project.name, AppMsg.TpOpenedProject({ projectId: project.id }))
      }
      if (view === 'conversation' || view === 'chat') {
        const chats = listChats(model, begun)
        const found = findChat(chats, called) ?? begun[0]
        if (found) {
          const messages = [AppMsg.ClosedSettings(), AppMsg.SelectedConversation({ id: found.id })]
          const result = { opened: 'conversation', conversationId: found.id, title: found.title }
          return { ...opened(`“${found.title}”`, ...messages), targetConversationId: found.id, result }
        }
        if (view === 'conversation') return noChat(chats, called)
      }
      if (view === 'projects') return opened(view, AppMsg.TpOpenedProjects())
      if (view === 'teams') return opened(view, AppMsg.TpOpenedTeams())
      if (view === 'settings') return opened(view, AppMsg.RequestedOpenSettings())
      // The call stands beside the composer.
      if (view === 'chat' || view === 'voice') return opened(view, AppMsg.TpBackToChat())
      return failed('Open view', `There is no view “${textOf(view) ?? ''}”.`)
    },
  },
]

/** Why no chat can begin here. */
function refuseChat({ authState, selectedModel }: AppModel): string | null {
  if (authState === 'signed_in') return null
  if (authState !== 'local_only') return 'Log in to Vantrel (or select a local model) to start a coding chat.'
  const isLocal = shouldBypassCloudAuthForSubmit(selectedModel)
  return isLocal ? null : 'Log in to run cloud models, or switch to a local model.'
}

interface Inspection {
  readonly title: string
  /** Its title names what is looked for in place of the path. */
  readonly looksFor?: boolean
  readonly ask: (path: string, query: string) => Effect.Effect<Inspected>
}

interface Inspected {
  readonly ok: boolean
  readonly error?: string
  readonly summary: string
}

const inspections: Readonly<Record<string, Inspection>> = {
  git_status: {
    title: 'Git status',
    ask: () =>
      Effect.map(askHost('ideGitStatus'), (answer) => ({
        ...answer,
        summary: answer.git?.branch ? `Branch ${answer.git.branch}` : 'Checked',
      })),
  },
  git_diff: {
    title: 'Git diff',
    ask: (path) =>
      Effect.map(askHost('ideGitDiff', { path }), (answer) => {
        const patch = answer.patch?.slice(0, LONGEST_TEXT)
        return { ...answer, patch, summary: patch ? countOf(patch.split('\n').length, 'line') : 'Working tree clean' }
      }),
  },
  list_dir: {
    title: 'Listed',
    ask: (relDir) =>
      Effect.map(askHost('ideListDir', { relDir }), (answer) => ({
        ...answer,
        summary: `${answer.entries?.length ?? 0} entries`,
      })),
  },
  search_files: {
    title: 'Searched files:',
    looksFor: true,
    ask: (_, query) =>
      Effect.map(askHost('ideSearchFiles', { query }), (answer) => ({
        ...answer,
        summary: `${answer.files?.length ?? 0} found`,
      })),
  },
  read_file: {
    title: 'Read',
    ask: (relPath) =>
      Effect.map(askHost('ideReadFile', { relPath }), (answer) => {
        const content = textOf(answer.content)?.slice(0, LONGEST_TEXT)
        return { ...answer, content, summary: content ? countOf(content.length, 'character') : 'Empty' }
      }),
  },
}

const noChat = (chats: readonly NamedChat[], called: string) =>
  failed('Find conversation', called.trim() ? `No conversation matched “${called}”.` : 'Which conversation?', {
    availableConversations: chats.slice(0, 8),
  })
