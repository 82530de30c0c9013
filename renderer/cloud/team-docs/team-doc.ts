/*
 * Turns untyped answers of the cloud about team documents into checked records, and finds in an
 * agent's reply the document that it has written or named. The decoders take `unknown`: an entry
 * or a whole document that lacks a required field becomes null, while other fields get a default
 * or are left out. A full document is read as a summary first and then widened with its own
 * fields, so both follow the same rules. The search for a reference goes through the tool calls
 * from the last to the first, and reads the text of the reply only when none of them gives one.
 */
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, list, recordReader, text, textOrNull } from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** A text that a team writes together, as lists tell it. */
export interface TeamDocSummary {
  readonly docId: string
  readonly teamId: string
  readonly title: string
  /** The whole team may open it, or only some people. */
  readonly access: 'team' | 'people'
  /**
   * Zero when the cloud has told no number.
   */
  readonly updatedMs: number
  readonly updatedByName: string | null
}

export interface TeamDoc extends TeamDocSummary {
  readonly memberAccountIds: readonly string[]
  /** The document of the editor, as JSON. */
  readonly docJson: string
  readonly version: number
  readonly canWrite: boolean
  readonly archived: boolean
  readonly createdByAccountId: string
  /** Those that image nodes of the document name. */
  readonly images: readonly TeamDocImage[]
}

export interface TeamDocImage {
  readonly imageId: string
  readonly url: string
  readonly mimeType: string
}

/** What was changed since a version. */
export interface TeamDocSteps {
  readonly version: number
  readonly steps: readonly TeamDocStep[]
}

export interface TeamDocStep {
  readonly version: number
  readonly stepJson: string
  /** The open copy in which it was made. */
  readonly clientId: string
  readonly actorKind?: 'human' | 'agent'
  readonly actorLabel?: string
  readonly agentRunId?: string
}

export interface TeamDocMembers {
  readonly members: readonly { readonly accountId: string; readonly name: string }[]
  /** The person may only read. */
  readonly viewer: boolean
}

/** The cloud answers with a list, or with a record that holds it. */
export const decodeTeamDocList = (value: unknown): readonly TeamDocSummary[] =>
  listOf(Array.isArray(value) ? value : recordOf(value)?.docs, readSummary)

/**
 * Null turns away this entry alone. A list goes on without it: an entry with the access `public`
 * is left out, and its neighbours stay.
 */
function readSummary(value: unknown): TeamDocSummary | null {
  const told = recordOf(value)
  const [docId, teamId, title, access] = [told?.docId, told?.teamId, told?.title, told?.access].map(textOf)
  if (docId === undefined || teamId === undefined || title === undefined) return null
  if (access !== 'team' && access !== 'people') return null
  return {
    docId,
    teamId,
    title,
    access,
    updatedMs: numberOf(told?.updatedMs) ?? 0,
    updatedByName: textOf(told?.updatedByName) ?? null,
  }
}

/**
 * Takes the document bare or under `doc`. Without a text `docJson` or a number `version` the
 * result is null even when the summary is good, since neither has a sensible default.
 */
export function decodeTeamDoc(value: unknown): TeamDoc | null {
  const answer = recordOf(value)
  const told = recordOf(answer?.doc) ?? answer
  const summary = readSummary(told)
  const [docJson, version] = [textOf(told?.docJson), numberOf(told?.version)]
  return summary && docJson !== undefined && version !== undefined
    ? { ...summary, docJson, version, ...readDocFields(told) }
    : null
}

const readDocFields = recordReader<Omit<TeamDoc, keyof TeamDocSummary | 'docJson' | 'version'>>({
  memberAccountIds: list(textOf),
  canWrite: flag(),
  archived: flag(),
  createdByAccountId: text(),
  images: list((value) => {
    // An empty id or url counts as none, and the image is left out.
    const image = readImage(value)
    return image.imageId && image.url ? image : null
  }),
})

const readImage = recordReader<TeamDocImage>({ imageId: text(), url: text(), mimeType: text() })

/**
 * An empty `steps` list is a good answer. A missing one gives null, which polling counts as a
 * failure and answers with a longer delay.
 */
export function decodeTeamDocSteps(value: unknown): TeamDocSteps | null {
  const told = recordOf(value)
  const version = numberOf(told?.version)
  return version === undefined || !Array.isArray(told?.steps) ? null : { version, steps: listOf(told.steps, readStep) }
}

function readStep(value: unknown): TeamDocStep | null {
  const told = recordOf(value)
  const [version, stepJson] = [numberOf(told?.version), textOf(told?.stepJson)]
  if (version === undefined || stepJson === undefined) return null
  const { actorKind } = told ?? {}
  const [actorLabel, agentRunId] = [textOf(told?.actorLabel), textOf(told?.agentRunId)]
  // Optional fields that weren't told are left out altogether, so no key holds `undefined`. An
  // actor kind other than the two known ones is dropped, but the step stays.
  return {
    version,
    stepJson,
    clientId: textOf(told?.clientId) ?? '',
    ...((actorKind === 'human' || actorKind === 'agent') && { actorKind }),
    ...(actorLabel !== undefined && { actorLabel }),
    ...(agentRunId !== undefined && { agentRunId }),
  }
}

export function decodeTeamDocMembers(value: unknown): TeamDocMembers {
  const told = recordOf(value)
  const members = listOf(told?.members, (entry) => {
    const member = recordOf(entry)
    const accountId = textOf(member?.accountId)
    // The name is the display name, else the email, else the account id. `||` passes over an empty
    // email too, so a member without a display name and with the email '' goes by the id.
    return accountId
      ? { accountId, name: trimmedTextOf(member?.displayName) ?? (textOf(member?.email) || accountId) }
      : null
  })
  return { members, viewer: told?.currentUserRole === 'viewer' }
}

/** A document that an agent has written or named. */
export interface TeamDocRef {
  readonly docId: string
  readonly teamId: string | null
  /**
   * False when only the text of the reply names the document.
   */
  readonly fromWriteTool: boolean
}

interface Reply {
  readonly text: string
  readonly tools: readonly { readonly command?: string; readonly output?: string }[]
}

/**
 * Matches whole names only: `docs_edit` counts, `mydocs_edit` and `docs_edited` don't. Neither
 * this expression nor the next three have the `g` flag, so they keep no position between calls and
 * can be shared.
 */
const writeTool = /(?<!\w)(?:vantrel\.docs\.|docs_)(?:create|edit|update)(?!\w)/i
/**
 * The team ends at a slash, a space, a closing bracket or a quote, so a link within Markdown or
 * JSON is found too. The id needs at least eight hex digits: `doc_0123abcd` fits, `doc_0123abc`
 * doesn't.
 */
const docPath = /\/teams\/([^/\s)\]"'<>]+)\/docs\/(doc_[\da-f]{8,})/i
const docIdField = /"docId"\s*:\s*"(doc_[\da-f]{8,})"/i
const teamIdField = /"teamId"\s*:\s*"([^"]*)"/

/** The newest document that the reply has written, else one that its text names. */
export function decodeTeamDocRef({ text: said, tools }: Reply): TeamDocRef | null {
  for (const { command = '', output = '' } of tools.toReversed()) {
    // The name of the write tool may stand in the command or in the output. A tool like `cat` that
    // merely shows a link to a document is passed over.
    if (!writeTool.test(`${command}\n${output}`)) continue
    const written = refByPath(output, true)
    if (written) return written
    const docId = docIdField.exec(output)?.[1]
    if (docId) return { docId, teamId: textOrNull(teamIdField.exec(output)?.[1]), fromWriteTool: true }
  }
  return refByPath(said, false)
}

function refByPath(shown: string, fromWriteTool: boolean): TeamDocRef | null {
  const [, team, docId] = docPath.exec(shown) ?? []
  const scope = `team-doc-schema.${fromWriteTool ? 'decodeTeamSegment' : 'decodeTeamTextUrl'}`
  return team && docId ? { docId, teamId: decoded(team, scope), fromWriteTool } : null
}

/**
 * A malformed escape makes `decodeURIComponent` throw. The segment is then logged and kept as it
 * stands: `acme%20co` becomes `acme co`, but `b%` stays `b%`.
 */
function decoded(segment: string, scope: string): string {
  try {
    return decodeURIComponent(segment)
  } catch (error) {
    logNonFatalError(scope, error)
    return segment
  }
}
