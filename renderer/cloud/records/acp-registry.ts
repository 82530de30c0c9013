/*
 * Checks the registry document from the outside in: small text checks are put together into
 * targets, ways to distribute, agents and at last the document, so a fault at any depth fails the
 * whole decode. Rules that need more than one field stand as filters on the finished struct. The
 * catalog and the update check below are records about the registry, and the catalog holds its
 * agents to the same rules as the document.
 */
import { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { text } from '#shared/json/schemas.ts'
import { RuntimeHostScope, RuntimeTransportConfig } from './agent-runtimes.ts'

/** The agents that can be installed, from a registry that others write. A document with one fault is refused whole. */

const nonEmptyText = text.check(Schema.isNonEmpty({ message: 'Non-empty string' }))
const url = text.check(Schema.makeFilter((value) => URL.canParse(value) || 'Valid URI string'))
/**
 * Both cases of letters pass, so a comparison with a computed digest must not depend on case.
 */
const checksum = text.check(Schema.isPattern(/^[a-fA-F0-9]{64}$/, { message: '64-character hex SHA-256 checksum' }))

/**
 * The pattern goes into the message. It must bring its own anchors, as a match anywhere in the
 * text is enough.
 */
const matching = (what: string, pattern: RegExp) =>
  text.check(Schema.isPattern(pattern, { message: `${what} matching ${pattern.source}` }))

const agentId = matching('Unique agent identifier', /^[a-z][a-z0-9-]*$/)
/**
 * Exactly three numbers: `1.2.3` passes, `1.2` and `1.2.3-beta` don't.
 */
const version = matching('Semantic version', /^[0-9]+\.[0-9]+\.[0-9]+$/)
/**
 * The suffix may be missing, but not be cut short: `1.2.3` and `1.2.3-preview.4` pass,
 * `1.2.3-preview` doesn't.
 */
const previewVersion = matching('Preview version', /^[0-9]+\.[0-9]+\.[0-9]+(-preview\.[0-9]+)?$/)
/**
 * Without an anchor at the end, anything may follow the three numbers, such as `1.0.0-rc`.
 */
const registryVersion = matching('Registry schema version', /^[0-9]+\.[0-9]+\.[0-9]+/)

export const PlatformTarget = Schema.Literals([
  'darwin-aarch64',
  'darwin-x86_64',
  'linux-aarch64',
  'linux-aarch64-musl',
  'linux-x86_64',
  'linux-x86_64-musl',
  'windows-aarch64',
  'windows-x86_64',
])
export type PlatformTarget = typeof PlatformTarget.Type

/**
 * Spread into both kinds of target below, so that a change here reaches archives and packages
 * alike.
 */
const start = {
  args: Schema.optional(Schema.Array(text)),
  env: Schema.optional(Schema.Record(text, text)),
}

/** An archive with a program, and the command in it. */
export const BinaryTarget = Schema.Struct({ archive: url, sha256: Schema.optional(checksum), cmd: text, ...start })
export interface BinaryTarget extends Schema.Schema.Type<typeof BinaryTarget> {}

/** A package that its registry's own tool runs. */
export const PackageDistribution = Schema.Struct({ package: nonEmptyText, ...start })
export interface PackageDistribution extends Schema.Schema.Type<typeof PackageDistribution> {}

/**
 * Looks at values, not keys, because an optional field may be there and hold undefined: `{ npx:
 * undefined }` counts as empty, just as `{}` does.
 */
const holdsAny = (record: object) => Object.values(record).some((value) => value !== undefined)

/**
 * The optional value lets a record name some platforms and leave out the rest. The filter then
 * refuses a record that names none.
 */
export const BinaryDistribution = Schema.Record(PlatformTarget, Schema.optional(BinaryTarget)).check(
  Schema.makeFilter(
    (targets) => holdsAny(targets) || 'Binary distribution must declare at least one supported platform target',
  ),
)
export type BinaryDistribution = typeof BinaryDistribution.Type

/**
 * Several ways may stand side by side, but one must be there. `{ binary: {} }` fails earlier, at
 * the binary's own filter.
 */
export const AgentDistribution = Schema.Struct({
  binary: Schema.optional(BinaryDistribution),
  npx: Schema.optional(PackageDistribution),
  uvx: Schema.optional(PackageDistribution),
}).check(Schema.makeFilter((ways) => holdsAny(ways) || 'Distribution must declare at least one of binary, npx, or uvx'))
export interface AgentDistribution extends Schema.Schema.Type<typeof AgentDistribution> {}

export const PreviewRelease = Schema.Struct({ version: previewVersion, distribution: AgentDistribution })
export interface PreviewRelease extends Schema.Schema.Type<typeof PreviewRelease> {}

/** The one agent that the registry lists without a licence. */
const AGENT_WITHOUT_LICENSE = 'dimcode'

/**
 * The last filter sees the whole agent because it weighs `license_url` against `id`. A `license`
 * alone isn't enough: an agent with `license: 'MIT'` and no `license_url` is refused, unless its
 * id is the excepted one.
 */
export const AcpRegistryAgent = Schema.Struct({
  id: agentId,
  name: nonEmptyText,
  version,
  description: nonEmptyText,
  repository: Schema.optional(url),
  website: Schema.optional(url),
  authors: Schema.optional(Schema.Array(text)),
  license: Schema.optional(text),
  license_url: Schema.optional(url),
  icon: Schema.optional(text),
  distribution: AgentDistribution,
  preview: Schema.optional(PreviewRelease),
}).check(
  Schema.makeFilter(
    ({ id, license_url }) =>
      Boolean(license_url) ||
      id === AGENT_WITHOUT_LICENSE ||
      `ACP Registry agent requires license_url (except ${AGENT_WITHOUT_LICENSE})`,
  ),
)
export interface AcpRegistryAgent extends Schema.Schema.Type<typeof AcpRegistryAgent> {}

export const AcpRegistryDocument = Schema.Struct({
  version: registryVersion,
  agents: Schema.Array(AcpRegistryAgent),
  /** Kept, not read. */
  extensions: Schema.optional(Schema.Array(Schema.Unknown)),
})
export interface AcpRegistryDocument extends Schema.Schema.Type<typeof AcpRegistryDocument> {}

/** A runtime that can be added as it is. */
export const AgentRuntimePreset = Schema.Struct({
  id: text,
  name: text,
  description: text,
  kind: AgentRuntimeKind,
  hostScope: RuntimeHostScope,
  supportsMultiInstance: Schema.Boolean,
  defaultTransportConfig: RuntimeTransportConfig,
  profilePlaceholder: Schema.optional(text),
})
export interface AgentRuntimePreset extends Schema.Schema.Type<typeof AgentRuntimePreset> {}

export const AcpRegistryCatalog = Schema.Struct({
  version: text,
  /** `snapshot` is a copy from an earlier time. */
  source: Schema.Literals(['cdn', 'snapshot']),
  fetchedAtMs: Schema.Number,
  agents: Schema.Array(AcpRegistryAgent),
  presets: Schema.Array(AgentRuntimePreset),
})
export interface AcpRegistryCatalog extends Schema.Schema.Type<typeof AcpRegistryCatalog> {}

/**
 * Plain texts without the patterns above, used for both added and removed agents. They tell what
 * to show, not how to install.
 */
const listedAgents = Schema.Array(Schema.Struct({ id: text, name: text, version: text, description: text }))

/** What has changed in the registry since a known state of it. */
export const RegistryUpdateCheck = Schema.Struct({
  addedAgents: listedAgents,
  updatedVersions: Schema.Array(Schema.Struct({ id: text, name: text, previousVersion: text, nextVersion: text })),
  removedAgents: listedAgents,
  totalCount: Schema.Number,
  checkedAtMs: Schema.Number,
  upToDate: Schema.Boolean,
  baselineDigest: text,
  latestDigest: text,
  source: Schema.Literals(['cdn', 'snapshot', 'candidate']),
  summary: text,
})
export interface RegistryUpdateCheck extends Schema.Schema.Type<typeof RegistryUpdateCheck> {}
