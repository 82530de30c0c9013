import { Effect } from 'effect'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { cloudRequest, type HttpMethod } from '../../cloud/http-json.ts'
import { normalizeProjectWorkspace, type ProjectSummary } from '../../cloud/records/teams.ts'
import { findProject } from './find-named.ts'
import { failed, parameters, string, type ToolResult, type VoiceTool } from './tool.ts'

const project = string('Project name or ID.')

/** The account's projects, their threads and their coordinators. */
export const projectTools: readonly VoiceTool[] = [
  {
    name: 'list_projects',
    description:
      "List all teams and active projects in the user's Vantrel account, including project IDs, names, goals, and linked repositories.",
    run: (_, { tp }) => {
      const projects = tp.projects.filter(({ archived }) => !archived).map(describe)
      return {
        title: 'Listed projects',
        summary: projects.map(({ name }) => name).join(', ') || 'No active projects',
        result: { activeTeamId: tp.activeTeamId, teams: tp.teams.map(({ id, name }) => ({ id, name })), projects },
        messages: [AppMsg.TpRefreshedAll()],
      }
    },
  },
  {
    name: 'get_project_workspace',
    description:
      "Inspect a specific project's full workspace: instructions, all threads (working/waiting/review), pending questions, and linked repositories.",
    parameters: parameters({ project }, ['project']),
    run: withProject('Inspect project', (found) =>
      ask(`Inspected ${found.name}`, 'GET', pathOf(found, 'workspace'), undefined, (data) => {
        const workspace = normalizeProjectWorkspace(data)
        const threads = workspace?.threads.slice(0, 15) ?? []
        return {
          summary: `${workspace?.totalThreads ?? 0} threads`,
          targetProjectId: found.id,
          result: { project: describe(found), threads },
        }
      }),
    ),
  },
  {
    name: 'spawn_project_thread',
    description:
      'Spawn a new autonomous agent thread inside a project to execute a task immediately in parallel. Returns a conversationId.',
    parameters: parameters(
      {
        project,
        title: string('Short imperative thread title (3-8 words).'),
        prompt: string('Clear, actionable task instructions for the project thread agent.'),
      },
      ['project', 'prompt'],
    ),
    run: withProject('Spawn thread', (found, args) => {
      const prompt = trimmedTextOf(args.prompt) ?? trimmedTextOf(args.title)
      if (!prompt) return failed('Spawn thread', 'Prompt is required.')
      const title = trimmedTextOf(args.title) ?? prompt.slice(0, 64)
      return ask(`${found.name} · ${title}`, 'POST', pathOf(found, 'threads'), { title, prompt }, (data) => {
        const conversationId = trimmedTextOf(recordOf(data.thread)?.conversationId ?? data.conversationId) ?? null
        return {
          summary: 'Thread spawned and running',
          ...{ targetProjectId: found.id, targetConversationId: conversationId },
          result: { projectId: found.id, title, conversationId },
          messages: [AppMsg.TpRefreshedAll()],
        }
      })
    }),
  },
  {
    name: 'message_project_coordinator',
    description:
      "Send a directive or status question to a project's Coordinator agent, which can plan, triage, or spawn sub-threads across the project.",
    parameters: parameters({ project, message: string('Instruction or question for the project coordinator.') }, [
      'project',
      'message',
    ]),
    run: withProject('Message coordinator', (found, { message }) => {
      const text = trimmedTextOf(message)
      if (!text) return failed('Message coordinator', 'Message is required.')
      return ask(`${found.name} Coordinator`, 'POST', pathOf(found, 'coordinator/message'), { text }, (data) => {
        const summary = trimmedTextOf(data.summary) ?? 'Coordinator accepted your directive.'
        return {
          summary: summary.slice(0, 140),
          targetProjectId: found.id,
          result: { projectId: found.id, summary, spawnedThreadIds: listOf(data.spawnedThreadIds, textOf) },
          messages: [AppMsg.TpRefreshedAll()],
        }
      })
    }),
  },
  {
    name: 'create_project',
    description: "Create a new project in the user's active Vantrel team (or Personal workspace).",
    parameters: parameters(
      {
        name: string('Project name.'),
        goal: string('Concise project goal.'),
        description: string('Optional longer project description.'),
        repos: {
          type: 'ARRAY',
          items: { type: 'STRING' },
          description: 'Optional GitHub repositories, owner/name each.',
        },
      },
      ['name'],
    ),
    run: ({ name: asked, goal, description, repos }, { tp: { activeTeamId } }) => {
      const name = trimmedTextOf(asked)
      if (!name) return failed('Create project', 'Project name is required.')
      const slugs = listOf(repos, trimmedTextOf)
      const body = {
        ...{ name, goal: textOf(goal) ?? '', description: textOf(description) ?? '' },
        repos: slugs.map((slug) => ({ slug })),
        ...(slugs[0] && { githubRepo: slugs[0] }),
        ...(activeTeamId ? { teamId: activeTeamId, visibility: 'team' } : { visibility: 'private' }),
      }
      return ask(`Created project ${name}`, 'POST', '/api/projects', body, (data) => {
        const projectId = trimmedTextOf(recordOf(data.project)?.id) ?? null
        return {
          ...{ summary: 'Ready in Projects', targetProjectId: projectId, result: { projectId, name } },
          messages: [AppMsg.TpRefreshedAll()],
        }
      })
    },
  },
]

const describe = ({ id, name, goal, description, instructions, repos }: ProjectSummary) => ({
  ...{ id, name, goal, description, instructions, repos },
})

const pathOf = ({ id }: ProjectSummary, part: string) => `/api/projects/${encodeURIComponent(id)}/${part}`

/** For tools that work on a project, which the person has named somehow. */
function withProject(
  title: string,
  run: (project: ProjectSummary, args: JsonRecord) => ToolResult | Effect.Effect<ToolResult>,
): VoiceTool['run'] {
  return (args: JsonRecord, model: AppModel) => {
    const called = textOf(args.project) ?? ''
    const found = findProject(model, called)
    if (found) return run(found, args)
    return failed(title, `No project matched “${called}”.`, {
      availableProjects: model.tp.projects.map(({ id, name }) => ({ id, name })),
    })
  }
}

/** Asks the cloud, and tells what came of it. */
const ask = (
  title: string,
  method: HttpMethod,
  path: string,
  body: object | undefined,
  tell: (data: JsonRecord) => Omit<ToolResult, 'title'>,
): Effect.Effect<ToolResult> =>
  Effect.match(cloudRequest(method, path, body), {
    onSuccess: (answer) => ({ title, ...tell(recordOf(answer) ?? {}) }),
    onFailure: ({ message }) => failed(title, message),
  })
