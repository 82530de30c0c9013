/*
 * Reads the public pages of teams and projects. With the cloud, each query goes through `ask`,
 * which fetches a path below the public API and decodes the answer; without it, built-in records
 * are used, and `known` turns a missing page into a failure. Failures from both ways have the same
 * error type with a message and a status.
 */
import { Data, Effect, Schema } from 'effect'
import { query, queryTag } from '#platform/page/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { failureText } from '../../failure-text.ts'
import { cloudRequest } from '../../http-json.ts'
import { builtInGraph, builtInProjectPage, builtInTeamPage } from '../../records/built-in-roadmap.ts'
import { ProjectGraph, PublicProjectPage, PublicTeamPage } from '../../records/public-roadmap.ts'
import { segment } from '../ask-for.ts'

/** What teams show the public of their projects; nobody has to be signed in. Without the cloud, that of the own team. */

export class PublicProjectQueryError extends Data.TaggedError('PublicProjectQueryError')<{
  message: string
  status: number
}> {}

export const PublicProjectsTag = queryTag('vantrel/PublicProjects')
const options = { staleMs: 30_000, tags: [PublicProjectsTag] }

/** All public teams, or one, with the milestones of the project in focus. */
export const PublicGraphQuery = query<
  { readonly teamSlug?: string; readonly focusProjectSlug?: string },
  ProjectGraph,
  PublicProjectQueryError
>('vantrel/PublicGraphQuery', options).hosts({
  layerBrowser({ teamSlug = '', focusProjectSlug = '' }) {
    // Blank values are dropped after trimming: a team of " a " with no focus asks for
    // `graph?team=a`, and with neither the path has no question mark.
    const given = Object.entries({ team: teamSlug.trim(), focus: focusProjectSlug.trim() }).filter(([, value]) => value)
    const search = new URLSearchParams(given)
    return ask(search.size > 0 ? `graph?${search}` : 'graph', ProjectGraph)
  },
  layerNoop: ({ focusProjectSlug }) => Effect.sync(() => builtInGraph(focusProjectSlug?.trim())),
})

export const PublicTeamQuery = query<{ readonly teamSlug: string }, PublicTeamPage, PublicProjectQueryError>(
  'vantrel/PublicTeamQuery',
  options,
).hosts({
  layerBrowser: ({ teamSlug }) => ask(`teams/${segment(teamSlug)}`, PublicTeamPage),
  layerNoop: ({ teamSlug }) => known(builtInTeamPage(teamSlug), 'Public team not found.'),
})

export const PublicProjectQuery = query<
  { readonly teamSlug: string; readonly projectSlug: string },
  PublicProjectPage,
  PublicProjectQueryError
>('vantrel/PublicProjectQuery', options).hosts({
  layerBrowser: ({ teamSlug, projectSlug }) =>
    ask(`teams/${segment(teamSlug)}/projects/${segment(projectSlug)}`, PublicProjectPage),
  layerNoop: ({ teamSlug, projectSlug }) =>
    known(builtInProjectPage(teamSlug, projectSlug), 'Public project not found.'),
})

/**
 * A missing built-in page fails with 404, so callers can tell it by its status as they would a 404
 * from the cloud.
 */
const known = <Page>(page: Page | null, message: string) =>
  page ? Effect.succeed(page) : Effect.fail(new PublicProjectQueryError({ message, status: 404 }))

/**
 * Request failures are mapped before the decoding step, so they keep their own status, while an
 * answer of the wrong shape fails separately with 500.
 */
const ask = <Shape extends Schema.ConstraintDecoder<unknown>>(path: string, shape: Shape) =>
  cloudRequest('GET', `/api/public/${path}`).pipe(
    Effect.mapError((error) => {
      // A status of 404 is kept, but 0 becomes 500 in the error, so its status is never 0. The
      // fallback message still names the status as it came.
      const { status } = error
      const message = failureText(error, 'plain', `Request failed (${status})`)
      return new PublicProjectQueryError({ message, status: status || 500 })
    }),
    Effect.flatMap((answer) =>
      Effect.mapError(
        Schema.decodeUnknownEffect(shape)(answer),
        (error) => new PublicProjectQueryError({ message: messageOf(error), status: 500 }),
      ),
    ),
  )
