import { Effect } from 'effect'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatUsdMicros } from '../../base/format.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { findConversation, findProject } from './find-named.ts'
import { listRunningWork } from './running-work.ts'
import { boolean, failed, parameters, string, type ToolResult, type VoiceTool } from './tool.ts'

const LONGEST_TEXT = 4000
const LONGEST_MESSAGE = 600

/** Chats, what runs at the moment, the open folder, and where the page stands. */
export const chatTools: readonly VoiceTool[] = [
  {
    name: 'list_recent_conversations',
    description: "List or search recent chat conversations in the user's account by title or workspace.",
    parameters: parameters({
      query: string('Optional substring filter over conversation titles or paths.'),
      limit: { type: 'NUMBER', description: 'Max conversations to return (default 12).' },
    }),
    run: ({ query, limit }, { conversations }) => {
      const wanted = trimmedTextOf(query)?.toLowerCase() ?? ''
      const found = conversations.filter(({ title, workspace }) =>
        `${title}\n${workspace}`.toLowerCase().includes(wanted),
      )
      const most = Math.max(1, Math.min(30, Math.round(numberOf(limit) ?? 12)))
      const listed = found.slice(0, most).map(({ id, title, workspace }) => ({ id, title, cwd: workspace }))
      return {
        title: wanted ? `Searched chats: “${wanted}”` : 'Listed recent chats',
        summary: `${found.length} found`,
        result: { total: found.length, conversations: listed },
      }
    },
  },
  {
    name: 'read_conversation',
    description: 'Read recent turns from a specific past conversation by ID or title match.',
    parameters: parameters({ conversation: string('Conversation ID or partial title to look up.') }, ['conversation']),
    run: ({ conversation }, model) => {
      const called = textOf(conversation) ?? ''
      const found = findConversation(model, called)
      if (!found) return noConversation(model, called)
      const { id, title } = found
      const tell = (messages: readonly { readonly role: string; readonly text: string }[]): ToolResult => ({
        ...{ title: `Read “${title}”`, summary: `${messages.length} messages`, targetConversationId: id },
        result: {
          ...{ conversationId: id, title },
          messages: messages.slice(-10).map(({ role, text }) => ({ role, text: text.slice(0, LONGEST_MESSAGE) })),
        },
      })
      const here = id === model.conversationId ? model.messages : model.backgroundThreads[id]?.messages
      if (here && here.length > 0) return tell(here)
      return Effect.map(askHost('ideLoadLocalConversation', { id }), ({ error, messages }) =>
        messages ? tell(messages) : failed(`Read “${title}”`, error ?? 'Could not load conversation.'),
      )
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
    run: ({ prompt: asked, conversationId, openOnScreen }, model) => {
      const prompt = trimmedTextOf(asked)
      if (!prompt) return failed('Coding task', 'Prompt is required.')
      const called = trimmedTextOf(conversationId)
      const known = called ? findConversation(model, called) : undefined
      if (called && !known) return noConversation(model, called)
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
      return Effect.map(inspect(path, trimmedTextOf(query) ?? path), ({ ok, error, ...result }) => {
        const title = `${name.replaceAll('_', ' ')} ${path}`.trim()
        return ok ? { title, summary: 'Done', result } : failed(title, error ?? 'It could not be read.')
      })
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
        summary: runningWork.length > 0 ? `${runningWork.length} at work` : 'Nothing runs',
        result: { cwd: model.cwd, credits: formatUsdMicros(model.credits.balanceUsdMicros), runningWork },
      }
    },
  },
  {
    name: 'open_view',
    description:
      'Show a project, a coding chat, the projects list, the teams or the settings, while the live voice call goes on. To open a chat or project thread that you started, pass view=conversation and its conversationId as target.',
    parameters: parameters(
      {
        view: {
          type: 'STRING',
          enum: ['chat', 'projects', 'project', 'conversation', 'teams', 'settings'],
          description: 'Target view to open.',
        },
        target: string("Project name/ID (when view='project') or conversationId/title (when view='conversation')."),
      },
      ['view'],
    ),
    run: ({ view, target }, model) => {
      const called = trimmedTextOf(target) ?? ''
      const opened = (name: string, ...messages: AppMsg[]): ToolResult => ({
        ...{ title: `Opened ${name}`, summary: 'The call goes on', result: { opened: name }, messages },
      })
      if (view === 'project') {
        const project = findProject(model, called)
        if (!project) return failed('Open project', `Project “${called}” not found.`)
        return opened(project.name, AppMsg.TpOpenedProject({ projectId: project.id }))
      }
      if (view === 'conversation' || (view === 'chat' && called)) {
        const found = findConversation(model, called)
        if (!found) return noConversation(model, called)
        return opened(`“${found.title}”`, AppMsg.ClosedSettings(), AppMsg.SelectedConversation({ id: found.id }))
      }
      if (view === 'projects') return opened(view, AppMsg.TpOpenedProjects())
      if (view === 'teams') return opened(view, AppMsg.TpOpenedTeams())
      if (view === 'settings') return opened(view, AppMsg.RequestedOpenSettings())
      if (view === 'chat') return opened(view, AppMsg.TpBackToChat())
      return failed('Open view', `There is no view “${textOf(view) ?? ''}”.`)
    },
  },
]

interface Inspected {
  readonly ok: boolean
  readonly error?: string
}

const inspections: Readonly<Record<string, (path: string, query: string) => Effect.Effect<Inspected>>> = {
  git_status: () => askHost('ideGitStatus'),
  git_diff: (path) =>
    Effect.map(askHost('ideGitDiff', { path }), (answer) => ({
      ...answer,
      patch: answer.patch?.slice(0, LONGEST_TEXT),
    })),
  list_dir: (relDir) => askHost('ideListDir', { relDir }),
  search_files: (_, query) => askHost('ideSearchFiles', { query }),
  read_file: (relPath) =>
    Effect.map(askHost('ideReadFile', { relPath }), (answer) => ({
      ...answer,
      content: textOf(answer.content)?.slice(0, LONGEST_TEXT),
    })),
}

const noConversation = ({ conversations }: AppModel, called: string) =>
  failed('Find conversation', `No conversation matched “${called}”.`, {
    availableConversations: conversations.slice(0, 8).map(({ id, title }) => ({ id, title })),
  })
