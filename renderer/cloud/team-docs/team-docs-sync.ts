/*
 * Offers the documents of a team to pages as queries and commands, and builds the layers that
 * answer them with the client of that team. The list and the steps are streams that last as long
 * as somebody listens; when the stream closes, the watch below it is ended. The document and the
 * team are read once for each request. Commands don't fail: whatever is thrown becomes a tagged
 * outcome with a message, so a page handles outcomes and not errors. A team without a client gives
 * empty lists to the streams and a failure to the commands.
 */
import { Data, Effect, Layer, Queue, Stream } from 'effect'
import { hostCommand, query, type Tagged, tagged } from '#platform/page/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { TeamDoc, TeamDocImage, TeamDocMembers, TeamDocSteps, TeamDocSummary } from './team-doc.ts'
import { type TeamDocAccess, type TeamDocPush, TeamDocRejectedError, type TeamDocsClient } from './team-docs-client.ts'

/** What a page reads of a team's documents, and does with them. */

export class TeamDocsQueryError extends Data.TaggedError('TeamDocsQueryError')<{ message: string }> {}

interface OfTeam {
  readonly teamId: string
}
/** Another `refresh` asks for another read. */
interface Asked extends OfTeam {
  readonly refresh: number
}

export const TeamDocsListQuery = query<Asked, { readonly docs: readonly TeamDocSummary[] }>('vantrel/TeamDocsListQuery')
/**
 * Unlike the other queries here this one can fail, so that a page can tell a document that
 * couldn't be loaded from one that doesn't exist, which is `doc: null`.
 */
export const TeamDocQuery = query<
  Asked & { readonly docId: string },
  { readonly doc: TeamDoc | null },
  TeamDocsQueryError
>('vantrel/TeamDocQuery')
/**
 * Has no `refresh`, since the stream brings changes by itself. Another `version` is another query
 * with its own watch.
 */
export const TeamDocStepsQuery = query<OfTeam & { readonly docId: string; readonly version: number }, TeamDocSteps>(
  'vantrel/TeamDocStepsQuery',
)
export const TeamDocsTeamQuery = query<Asked, TeamDocMembers>('vantrel/TeamDocsTeamQuery', { staleMs: 30_000 })

interface Failure {
  Failed: { message: string }
}
interface Creation extends Failure {
  Created: { docId: string }
}
interface Saving extends Failure {
  Ok: {}
}
interface Pushing extends Failure {
  /**
   * `ok` may be false here: the cloud has answered but hasn't confirmed the steps.
   */
  Pushed: { ok: boolean; version: number }
  /** The steps must be made anew. */
  Rejected: { message: string }
}
/**
 * Both outcomes carry the `uploadId` of the command, so a page with several uploads can tell to
 * which one an outcome belongs.
 */
interface Uploading {
  Uploaded: TeamDocImage & { uploadId: string }
  Failed: { uploadId: string; message: string }
}
const [Created, Saved, Pushed, Uploaded] = [
  tagged<Creation>(),
  tagged<Saving>(),
  tagged<Pushing>(),
  tagged<Uploading>(),
]
const inOrder = { mode: 'queue' } as const

export const CreateTeamDoc = hostCommand<OfTeam & TeamDocAccess, Tagged<Creation>>('vantrel/CreateTeamDoc', inOrder)
export const UpdateTeamDoc = hostCommand<
  OfTeam & { readonly docId: string } & Partial<TeamDocAccess & Pick<TeamDoc, 'archived'>>,
  Tagged<Saving>
>('vantrel/UpdateTeamDoc', inOrder)
/**
 * `Rejected` comes from a `TeamDocRejectedError` alone, and everything else thrown is `Failed`. A
 * push answered with 409 is rejected, while one answered with 503 has failed and may be sent
 * again.
 */
export const PushTeamDocSteps = hostCommand<OfTeam & TeamDocPush, Tagged<Pushing>>('vantrel/PushTeamDocSteps', inOrder)
/**
 * `file` is `unknown` because its type can't be relied on at this point; the layer checks it when
 * the command runs.
 */
export const UploadTeamDocImage = hostCommand<
  OfTeam & { readonly docId: string; readonly uploadId: string; readonly file: unknown },
  Tagged<Uploading>
>('vantrel/UploadTeamDocImage', inOrder)

const NOT_HERE = 'Docs are not available here.'

/** A host without documents gives no client for any team. */
export function createTeamDocsSync(clientOf: (teamId: string) => TeamDocsClient | null) {
  // Throws for an empty team id as well as for a missing client. Call it only inside `attempt` or
  // `tryPromise`, which turn the throw into an outcome or a query error.
  const client = (teamId: string): TeamDocsClient => {
    const found = teamId ? clientOf(teamId) : null
    if (!found) throw new Error(NOT_HERE)
    return found
  }
  /** A refusal becomes an outcome too. */
  const attempt = <Outcome>(work: () => Promise<Outcome>, fail: (message: string, error: unknown) => Outcome) =>
    Effect.promise(async () => {
      // `Effect.promise` treats a rejection as a defect and not as a failure that callers can
      // handle, so everything must be caught in here.
      try {
        return await work()
      } catch (error) {
        // A blank message is trimmed to '', and the `||` of the callers then puts their own
        // sentence in its place. The error itself goes along for those that look at its class.
        return fail(messageOf(error).trim(), error)
      }
    })

  return Layer.mergeAll(
    TeamDocsListQuery.layer(({ teamId }) => {
      const docs = teamId ? clientOf(teamId) : null
      // Asks `clientOf` directly instead of `client`, because a missing client means an empty list
      // here and not an error.
      if (!docs) return Effect.succeed({ docs: [] })
      return Stream.map(
        heard<readonly TeamDocSummary[]>((hear) => docs.watchList(hear)),
        (found) => ({ docs: found }),
      )
    }),
    TeamDocQuery.layer(({ teamId, docId }) =>
      Effect.tryPromise({
        // An empty `docId` gives null before any client is looked for, so it doesn't fail even on
        // a host without documents.
        try: async () => ({ doc: docId ? await client(teamId).get(docId) : null }),
        catch: (error) => new TeamDocsQueryError({ message: messageOf(error).trim() || "Couldn't load the doc." }),
      }),
    ),
    TeamDocStepsQuery.layer(({ teamId, docId, version }) => {
      // A negative version starts no watch. The answer is then version -1 with no steps, and -1
      // lies below each version that is let through here.
      const docs = teamId && docId && version >= 0 ? clientOf(teamId) : null
      if (!docs) return Effect.succeed({ version: -1, steps: [] })
      return heard<TeamDocSteps>((hear) => docs.watchSteps(docId, version, hear))
    }),
    TeamDocsTeamQuery.layer(({ teamId }) =>
      attempt<TeamDocMembers>(
        () => client(teamId).team(),
        () => ({ members: [], viewer: false }),
      ),
    ),

    CreateTeamDoc.layer(({ teamId, ...doc }) =>
      attempt<Tagged<Creation>>(
        async () => Created.Created({ docId: await client(teamId).create(doc) }),
        (message) => Created.Failed({ message: message || "Couldn't create the doc." }),
      ),
    ),
    UpdateTeamDoc.layer(({ teamId, docId, ...changes }) =>
      attempt<Tagged<Saving>>(
        async () => {
          await client(teamId).update(docId, changes)
          return Saved.Ok()
        },
        (message) => Saved.Failed({ message: message || "Couldn't save the change." }),
      ),
    ),
    PushTeamDocSteps.layer(({ teamId, ...push }) =>
      attempt<Tagged<Pushing>>(
        async () => Pushed.Pushed(await client(teamId).pushSteps(push)),
        (message, error) =>
          error instanceof TeamDocRejectedError
            ? Pushed.Rejected({ message: message || 'Not saved' })
            : Pushed.Failed({ message: message || 'Offline' }),
      ),
    ),
    UploadTeamDocImage.layer(({ teamId, docId, uploadId, file }) =>
      attempt<Tagged<Uploading>>(
        async () => {
          // Comes before the client is looked for, so a wrong file is named as the reason even
          // where documents aren't available.
          if (!(file instanceof Blob)) throw new Error('That file could not be read.')
          return Uploaded.Uploaded({ uploadId, ...(await client(teamId).uploadImage(docId, file)) })
        },
        (message) => Uploaded.Failed({ uploadId, message: message || "Couldn't upload." }),
      ),
    ),
  )
}

/** What a watch tells, as long as somebody listens. */
const heard = <Value>(watch: (hear: (value: Value) => void) => () => void): Stream.Stream<Value> =>
  Stream.callback<Value>((queue) =>
    Effect.acquireRelease(
      Effect.sync(() => watch((value) => void Queue.offerUnsafe(queue, value))),
      (end) => Effect.sync(end),
    ),
  )
