/*
 * Lets the voice assistant list, inspect and create projects, start threads in them and write to
 * their coordinators. The arguments come as loose JSON, so each `run` reads them with the field
 * helpers before it uses them. Tools for an existing project go through `withProject`, which looks
 * the project up first, and requests that change something go through `ask`. A failed request
 * becomes an ordinary result rather than a failed effect, so the assistant hears of it or gets
 * what the page already knows.
 */
import { Effect } from 'effect'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { countOf } from '../../base/format.ts'
import { cloudRequest, type HttpMethod } from '../../cloud/http-json.ts'
import {
  normalizeProjectRecord,
  normalizeProjectWorkspace,
  type ProjectSummary,
  type ProjectThread,
} from '../../cloud/records/teams.ts'
import { findVoiceProject } from './find-named.ts'
import { boolean, failed, parameters, string, type VoiceTool, type VoiceToolResult } from './tool.ts'

/**
 * Shared by two tools. `withProject` reads the argument under the key `project`, so a tool that
 * uses it has to declare that key.
 */
const project = string('Project name or ID.')

/** The account's projects, their threads and their coordinators. */
export const projectTools: readonly VoiceTool[] = [
  {
    name: 'list_projects',
    description:
      "Refresh and list all teams and active projects in the user's Vantrel account, including project IDs, names, goals, and linked repositories.",
    parameters: parameters({
      includeArchived: boolean('Whether to include archived projects (default false).'),
    }),
    run: ({ includeArchived }, { authState, tp }) => {
      // Only a real `true` counts; the text "true" or a missing value leaves archived projects
      // out.
      const withArchived = includeArchived === true
      // Used for the cloud's list and for the page's own alike, so both are filtered and worded in
      // the same way. The teams come from the page in either case.
      const tell = (known: readonly ProjectSummary[]): VoiceToolResult => {
        const projects = known.filter(({ archived }) => withArchived || !archived)
        const names = projects.map(({ name }) => name).join(', ')
        return {
          title: 'Listed projects',
          summary: names ? `${countOf(projects.length, 'project')}: ${names}` : 'No active projects found',
          result: {
            activeTeamId: tp.activeTeamId,
            teams: tp.teams.map(({ id, name }) => ({ id, name })),
            projects: projects.map(describe),
          },
          messages: [AppMsg.TpRefreshedAll()],
        }
      }
      // Without an account signed in no request is made, and the page's own list has to do.
      if (authState !== 'signed_in') return tell(tp.projects)
      // Parts that don't apply spread to nothing. Team `t1` without archived projects gives
      // `?teamId=t1`; with neither part the size is 0 and the path gets no question mark.
      const query = new URLSearchParams({
        ...(tp.activeTeamId && { teamId: tp.activeTeamId }),
        ...(withArchived && { includeArchived: 'true' }),
      })
      return Effect.match(cloudRequest('GET', `/api/projects${query.size > 0 ? `?${query}` : ''}`), {
        onSuccess: (answer) => {
          const told = listOf(recordOf(answer)?.projects, normalizeProjectRecord)
          // An empty list from the cloud, also one that comes of an answer without projects, gives
          // way to what the page knows.
          return tell(told.length > 0 ? told : tp.projects)
        },
        onFailure: () => tell(tp.projects),
      })
    },
  },
  {
    name: 'get_project_workspace',
    description:
      "Inspect a specific project's full workspace: instructions, all threads (working/waiting/review), pending questions, and linked repositories.",
    parameters: parameters({ project }, ['project']),
    run: withProject((found) =>
      Effect.match(cloudRequest('GET', pathOf(found, 'workspace')), {
        onSuccess: (answer) => {
          // An answer that can't be read as a workspace counts as one without threads, not as a
          // failure.
          const { threads = [], totalThreads = 0 } = normalizeProjectWorkspace(answer) ?? {}
          // `totalThreads` is passed on as the cloud gave it, while the list is cut. With 40
          // threads the assistant gets 15 of them and the number 40, and can tell that there are
          // more. The summary takes the goal, else the repositories, else `ready`.
          return {
            title: `Inspected ${found.name}`,
            summary: `${countOf(totalThreads, 'thread')} · ${found.goal.trim() || found.repos.join(', ') || 'ready'}`,
            targetProjectId: found.id,
            result: {
              project: describe(found),
              totalThreads,
              threads: threads.slice(0, MOST_THREADS).map(describeThread),
            },
          }
        },
        // What the page knows of it is better than nothing.
        onFailure: ({ message }) => ({
          title: `Workspace: ${found.name}`,
          summary: message,
          targetProjectId: found.id,
          result: { cachedOnly: true, project: describe(found) },
        }),
      }),
    ),
  },
  {
    name: 'spawn_project_thread',
    description:
      'Spawn a new autonomous agent thread inside a project to execute a task immediately in parallel. Returns a conversationId you can later open with open_view or inspect with read_conversation.',
    parameters: parameters(
      {
        project: string('Project name or ID where the thread should run.'),
        title: string('Short imperative thread title (3-8 words).'),
        prompt: string('Clear, actionable task instructions for the project thread agent.'),
        openOnScreen: boolean(
          'Set true to immediately switch Desktop to the spawned thread on screen (default false).',
        ),
      },
      ['project', 'prompt'],
    ),
    run: withProject((found, args) => {
      // Prompt and title stand in for each other. With only the title "Fix login" both become "Fix
      // login"; with only a prompt of 100 characters the title is its first 64. It fails, before
      // any request, if neither has text.
      const prompt = trimmedTextOf(args.prompt) ?? trimmedTextOf(args.title)
      if (!prompt) return failed('Spawn thread failed', 'Prompt is required.')
      const title = trimmedTextOf(args.title) ?? prompt.slice(0, 64)
      return ask(`${found.name} · ${title}`, 'POST', pathOf(found, 'threads'), { title, prompt }, (data) => {
        // The id within `thread` comes first, then one at the top of the answer.
        const id = trimmedTextOf(recordOf(data.thread)?.conversationId ?? data.conversationId)
        // Without an id there is nothing to select, so the thread isn't reported as opened even if
        // that was asked for.
        const opens = id !== undefined && args.openOnScreen === true
        // Has no title of its own, so the one given to `ask` stands. Without an id the thread
        // still counts as spawned, but `begun` is left out and the target is null.
        return {
          summary: opens ? 'Thread spawned and opened on screen' : 'Thread spawned and running',
          targetProjectId: found.id,
          targetConversationId: id ?? null,
          result: { projectId: found.id, title, conversationId: id ?? null, openedOnScreen: opens },
          begun: id === undefined ? undefined : { id, title, cwd: '' },
          messages: [
            AppMsg.TpRefreshedAll(),
            ...(opens ? [AppMsg.ClosedSettings(), AppMsg.SelectedConversation({ id })] : []),
          ],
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
    run: withProject((found, { message }) => {
      const text = trimmedTextOf(message)
      // Stops here, so that no empty message reaches the coordinator.
      if (!text) return failed('Coordinator message failed', 'Message is required.')
      const title = `${found.name} Coordinator`
      return ask(title, 'POST', pathOf(found, 'coordinator/message'), { text }, (data) => {
        const summary = trimmedTextOf(data.summary) ?? 'Coordinator accepted your directive.'
        const spawnedThreadIds = listOf(data.spawnedThreadIds, trimmedTextOf)
        const coordinatorConversationId = trimmedTextOf(data.coordinatorConversationId) ?? null
        // A thread that the coordinator has just spawned is the better target than its own
        // conversation. With `t1` and `t2` spawned it is `t1`; with none it is the coordinator's
        // conversation, and null if that is missing too.
        const id = spawnedThreadIds[0] ?? coordinatorConversationId
        // Only the summary on screen is cut to 140 characters; the assistant gets all of it in
        // `result`.
        return {
          summary: summary.slice(0, 140),
          targetProjectId: found.id,
          targetConversationId: id,
          result: { projectId: found.id, summary, spawnedThreadIds, coordinatorConversationId },
          begun: id === null ? undefined : { id, title, cwd: '' },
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
      if (!name) return failed('Create project failed', 'Project name is required.')
      // Kept as plain names for the result, while the request wraps each in an object.
      const slugs = listOf(repos, trimmedTextOf)
      // The first repository is sent twice: `a/b` and `c/d` give both in `repos` and `a/b` as
      // `githubRepo`. Team and visibility go together: without an active team the project is
      // private and no `teamId` is sent.
      const body = {
        name,
        goal: textOf(goal) ?? '',
        description: textOf(description) ?? '',
        repos: slugs.map((slug) => ({ slug })),
        ...(slugs[0] && { githubRepo: slugs[0] }),
        ...(activeTeamId ? { teamId: activeTeamId, visibility: 'team' } : { visibility: 'private' }),
      }
      // This title remains if the request fails; on success the result brings its own, "Created
      // project …".
      return ask(`Create project: ${name}`, 'POST', '/api/projects', body, (data) => {
        // The project counts as created even if the answer names no id; the result then holds
        // null.
        const projectId = trimmedTextOf(recordOf(data.project)?.id) ?? null
        return {
          title: `Created project ${name}`,
          summary: body.goal || 'Ready in Projects',
          targetProjectId: projectId,
          result: { projectId, name, goal: body.goal, repos: slugs },
          messages: [AppMsg.TpRefreshedAll()],
        }
      })
    },
  },
]

/**
 * Bounds what one answer puts before the assistant.
 */
const MOST_THREADS = 15

/**
 * Picks the fields by name, so a new field of a project reaches the assistant only when it is
 * added here.
 */
const describe = ({ id, name, goal, description, instructions, pinned, repos, visibility }: ProjectSummary) => ({
  id,
  name,
  goal,
  description,
  instructions,
  repos,
  pinned,
  visibility,
})

const describeThread = ({ conversationId, pendingQuestion, status, title, triageState }: ProjectThread) => ({
  conversationId,
  title,
  status,
  triageState,
  pendingQuestion,
})

/**
 * Encoding keeps an id within one part of the path: `a/b` becomes `a%2Fb`.
 */
const pathOf = ({ id }: ProjectSummary, part: string) => `/api/projects/${encodeURIComponent(id)}/${part}`

/** For tools that work on a project, which the person has named somehow. */
function withProject(
  run: (project: ProjectSummary, args: JsonRecord) => VoiceToolResult | Effect.Effect<VoiceToolResult>,
): VoiceTool['run'] {
  // `withProject` is called while `projectTools` is being built, further up than its own text. It
  // therefore has to stay a function declaration, which is hoisted; as a `const` it would throw on
  // loading. The constants around it are read later, when a tool runs.
  return (args: JsonRecord, model: AppModel) => {
    // A missing project, or one that isn't text, becomes the empty string and shows as "(empty)"
    // in the title if nothing matches.
    const called = textOf(args.project) ?? ''
    const found = findVoiceProject(model, called)
    if (found) return run(found, args)
    // The failure carries the known projects with their ids, so the assistant can call again with
    // one that exists.
    const { projects } = model.tp
    const error = `No project matched “${called}”.`
    const available = projects.map(({ name }) => name).join(', ') || 'none'
    return {
      title: `Project not found: ${called || '(empty)'}`,
      summary: `${error} Available: ${available}`,
      error,
      result: { availableProjects: projects.map(({ id, name }) => ({ id, name })) },
    }
  }
}

/** Asks the cloud, and tells what came of it. A title that says so is for what has gone well. */
const ask = (
  title: string,
  method: HttpMethod,
  path: string,
  body: object | undefined,
  tell: (data: JsonRecord) => Omit<VoiceToolResult, 'title'> & { readonly title?: string },
): Effect.Effect<VoiceToolResult> =>
  Effect.match(cloudRequest(method, path, body), {
    // The title from `tell` is spread last and wins. An answer that isn't a record counts as
    // success with no data, so `tell` has to cope with missing fields.
    onSuccess: (answer) => ({ title, ...tell(recordOf(answer) ?? {}) }),
    onFailure: ({ message }) => failed(title, message),
  })
