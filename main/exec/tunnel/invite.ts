/*
 * Turns pasted text into a checked and tidied invite record, or throws an error that says which
 * part is wrong. The text passes through stages that each rely on the one before: length, prefix,
 * base64url, JSON of the right shape, then the values themselves. The relay's origin has its own
 * check, which is exported and can be used without an invite.
 */
import { Option, Schema } from 'effect'
import { CLOUD_INVITE_PREFIX, type CloudTunnelInvite } from '#shared/net/cloud-invite.ts'
import { base64UrlDecode } from '#shared/text/base64.ts'
import { isAllowedRelayHostname, isTailnetHttpsHostname } from '../routing/relay-host.ts'

const longestInvite = 4096
const longestLabel = 128
const longestOrigin = 256

const decodeInvite = Schema.decodeUnknownOption(
  Schema.fromJsonString(
    Schema.Struct({
      v: Schema.Literal(1),
      r: Schema.String,
      s: Schema.String,
      h: Schema.String,
      k: Schema.String,
      exp: Schema.Number,
      label: Schema.optional(Schema.String),
      zdr: Schema.optional(Schema.Boolean),
      att: Schema.optional(Schema.Literals(['none', 'tdx', 'sev_snp', 'nvidia_cc'])),
      pq: Schema.optional(Schema.String),
      pqRequired: Schema.optional(Schema.Boolean),
    }),
  ),
)

/** Reads the invite that a person has pasted. No error holds any of its secrets. Whether it has expired isn't looked at. */
export function parseCloudTunnelInvite(text: string): CloudTunnelInvite {
  const invite = text.trim()
  // Comes before the prefix check, so the bare prefix is refused here for having no payload. The
  // upper limit bounds what is decoded below.
  if (invite.length <= CLOUD_INVITE_PREFIX.length || invite.length > longestInvite) {
    throw new Error(`Invalid ${CLOUD_INVITE_PREFIX} cloud tunnel invite length.`)
  }
  if (!invite.startsWith(CLOUD_INVITE_PREFIX)) {
    throw new Error(`Cloud tunnel invite must start with "${CLOUD_INVITE_PREFIX}".`)
  }
  const bytes = base64UrlDecode(invite.slice(CLOUD_INVITE_PREFIX.length))
  if (!bytes) throw new Error(`Malformed base64url payload in ${CLOUD_INVITE_PREFIX} cloud tunnel invite.`)
  // Broken JSON and a field of the wrong type both end as an empty option, so one message serves
  // for both and quotes nothing of the record.
  const record = Option.getOrUndefined(decodeInvite(new TextDecoder().decode(bytes)))
  if (!record) throw new Error(`The record in the ${CLOUD_INVITE_PREFIX} cloud tunnel invite can't be read.`)
  return checkInvite(record)
}

/**
 * `label` and `pq` are split off because spreading the rest would bring a blank one back. At the
 * end an empty string spreads to nothing, so the key is absent.
 */
function checkInvite({ label, pq, ...invite }: CloudTunnelInvite): CloudTunnelInvite {
  const relay = invite.r.trim().replace(/\/+$/, '')
  if (!isAllowedRelayOrigin(relay)) throw new Error(`Disallowed tunnel relay origin: ${invite.r}`)
  if (!Number.isSafeInteger(invite.exp) || invite.exp <= 0) {
    throw new Error('Invalid tunnel invite expiration timestamp.')
  }
  const name = label?.trim().slice(0, longestLabel)
  const postQuantumKey = pq?.trim()
  return {
    ...invite,
    r: relay,
    s: readHex(invite.s, 32, 'sessionId'),
    h: readHex(invite.h, 64, 'hostPubkey'),
    k: readHex(invite.k, 64, 'claimSecret'),
    ...(name && { label: name }),
    ...(postQuantumKey && { pq: postQuantumKey }),
  }
}

function readHex(text: string, digits: number, name: string): string {
  const hex = text.trim().toLowerCase()
  if (hex.length === digits && /^[0-9a-f]+$/.test(hex)) return hex
  throw new Error(`Invalid tunnel invite ${name} (expected ${digits} lowercase hex chars).`)
}

/** A relay is on the internet, in the person's tailnet, or on this computer. */
export function isAllowedRelayOrigin(origin: string): boolean {
  const url = origin.length <= longestOrigin ? URL.parse(origin) : null
  // A bare origin parses to the path "/", although its trailing slashes were removed before.
  // Anything longer, such as "/a", is refused, and so is a user name as in "me@".
  if (!url || url.username || url.password || url.search || url.hash || url.pathname !== '/') return false
  const { hostname, protocol } = url
  if (protocol === 'http:') return hostname === '127.0.0.1' || hostname === 'localhost'
  return protocol === 'https:' && (isAllowedRelayHostname(hostname) || isTailnetHttpsHostname(hostname))
}
