/*
 * Declares the calls for shared documents: reading them, sending edits as steps or as a whole
 * document, and adding images. A writer pushes steps against the version it knows, and after a
 * refusal fetches what it missed with `stepsSince` and tries again. The same function list is
 * published twice, once for clients and once as internal twins, and two internal calls are added
 * by hand.
 */
import { group, internalMutation, mutation, query, refusal, twinsOf } from './define.ts'
import {
  either,
  flag,
  list,
  maybe,
  nullable,
  number,
  oneOf,
  orNull,
  record,
  storedFile,
  text,
  texts,
} from './fields.ts'

/**
 * Documents that people and agents of a team write together. `version` counts the steps so far; steps that were made on an
 * older version are refused with `ok` false, and their writer catches up first.
 */

const access = { access: oneOf('team people') }
const TeamDocActorKind = oneOf('human agent')
/**
 * Optional as a whole, so a call may leave its writer undescribed; `agentRunId` has a use only
 * where an agent wrote.
 */
const actor = maybe({ actorKind: TeamDocActorKind, ...text('actorLabel agentRunId') })

const TeamDocSummary = record({
  ...text('docId teamId title'),
  ...access,
  ...number('updatedMs'),
  ...nullable(text('updatedByName')),
})
/**
 * Built on the summary's fields, so whatever is added to the list entry also has to be filled in
 * here.
 */
const TeamDocRecord = record({
  ...TeamDocSummary.fields,
  ...texts('memberAccountIds'),
  ...text('docJson'),
  ...number('version'),
  ...flag('canWrite archived'),
  ...text('createdByAccountId'),
  images: list(record(text('imageId url mimeType'))),
})
/**
 * Being out of date is an ordinary answer and not an error. With the document at version 7, steps
 * made on version 5 give `ok` false, and `stepsSince` from 5 brings the two that are missing.
 */
const TeamDocVersion = record({ ...flag('ok'), ...number('version') })

/**
 * Shared by the calls that change a document and by `stepsSince`. `list` and `get` declare no
 * errors, and `get` answers null where there is nothing to show.
 */
const TeamDocError = either(
  refusal('TeamDocNotFoundError', text('docId')),
  refusal('TeamDocAccessDeniedError', text('reason')),
  refusal('InvalidTeamDocError', text('reason')),
)

/**
 * Shared by `create` and `createInternal`, so both ask for the same fields.
 */
const newDoc = { ...text('teamId title'), ...access, ...texts('memberAccountIds') }
const TeamDocCreated = record(text('docId'))
const TeamDocEditResult = record({ ...flag('ok'), ...number('version stepsApplied') })
const TeamDocOk = record(flag('ok'))
const TeamDocUploadUrl = record(text('uploadUrl'))
const TeamDocAttachedImage = record(text('imageId url'))

/**
 * `pushSteps` takes the steps themselves, while `applyEdit` and `replaceContent` take the whole
 * document as JSON; `applyEdit` also reports how many steps the change came to. An image takes two
 * calls: first an upload URL, then `attachImage` with the storage id that the upload gave.
 * `clientId` comes back with each step, so a client can recognise its own.
 */
const functions = {
  list: query(text('teamId'), list(TeamDocSummary)),
  get: query(text('docId'), orNull(TeamDocRecord)),
  stepsSince: query(
    { ...text('docId'), ...number('version') },
    record({
      ...number('version'),
      steps: list(record({ ...number('version'), ...text('stepJson clientId'), ...actor })),
    }),
    TeamDocError,
  ),
  pushSteps: mutation(
    { ...text('docId'), ...number('version'), ...texts('steps'), ...text('clientId'), ...actor },
    TeamDocVersion,
    TeamDocError,
  ),
  create: mutation(newDoc, TeamDocCreated, TeamDocError),
  update: mutation(
    { ...text('docId'), ...maybe({ ...text('title'), ...access, ...texts('memberAccountIds'), ...flag('archived') }) },
    TeamDocOk,
    TeamDocError,
  ),
  replaceContent: mutation(text('docId docJson'), TeamDocVersion, TeamDocError),
  applyEdit: mutation(
    { ...text('docId docJson'), ...maybe(text('clientId')), ...actor },
    TeamDocEditResult,
    TeamDocError,
  ),
  generateImageUploadUrl: mutation(text('docId'), TeamDocUploadUrl, TeamDocError),
  attachImage: mutation(
    { ...text('docId'), ...storedFile('storageId'), ...text('mimeType'), ...number('byteLength') },
    TeamDocAttachedImage,
    TeamDocError,
  ),
}

/**
 * The order of the spreads matters: `createInternal` stands after the twins, so this version,
 * which also accepts a `docId` and `docJson`, replaces the twin of `create`. The encrypted commit
 * sends the new document together with its steps and names the version it expects, since both must
 * describe the same change.
 */
export const teamDocs = group('teamDocs', {
  tables: {},
  functions: {
    ...functions,
    ...twinsOf(functions),
    createInternal: internalMutation(
      { ...text('accountId'), ...newDoc, ...maybe(text('docId docJson')) },
      TeamDocCreated,
      TeamDocError,
    ),
    commitEncryptedStepsInternal: internalMutation(
      {
        ...text('accountId docId'),
        ...number('expectedVersion'),
        ...text('newDocJson'),
        ...texts('encryptedSteps'),
        ...text('clientId'),
        ...actor,
      },
      TeamDocVersion,
      TeamDocError,
    ),
  },
})
