/*
 * Turns routing state, host summaries and rented GPU summaries into the Markdown texts of the two
 * chat commands. The functions only format what they are given: they ask no host and change
 * nothing, so a caller has to pass the state as it is after its switch. Small helpers such as
 * toolsOf and directUdp keep the same fact worded alike across the answers. Optional facts are
 * spread in as arrays of one or no entry, so a missing one leaves no empty line or stray
 * separator.
 */
import type { ConnectedHostSummary, HostQualification, SplitRoutingState } from '#shared/ipc/calls/split-routing.ts'
import { CLOUD_INVITE_PREFIX } from '#shared/net/cloud-invite.ts'
import type { CloudGpuSummary } from './hosts.ts'

/** What `/infer` and `/exec` answer, in Markdown. */

const exampleInvite = `<${CLOUD_INVITE_PREFIX}...>`

/**
 * Built when the module loads, as inferHelp is, so exampleInvite has to be declared above both.
 */
export const inviteUsage = `Usage: \`/infer connect ${exampleInvite}\` (paste the single-use invite printed on your cloud GPU).`

export const inferHelp = [
  'Agent Tavik `/infer` commands:',
  `- \`/infer connect ${exampleInvite}\` — Claim & pin a single-use non-Tailscale Cloud GPU E2EE tunnel`,
  '- `/infer disconnect` (or `/infer local`) — Disconnect Cloud GPU / remote host and revert to local inference',
  '- `/infer <host>` / `/infer list` / `/infer qualify [host]` — Route to a connected Tailscale inference host',
  '- `/infer status` — Inspect active Brain host, transport, GPU, ZDR, and trust tier',
].join('\n')

/**
 * Gives for example **lab** (`/home/me`), the label followed by the folder.
 */
const toolsOf = ({ executionCwd, executionTarget }: SplitRoutingState) => `**${executionTarget}** (\`${executionCwd}\`)`

/**
 * Expects the state that applyInferenceTarget returns; an earlier one would name the old target as
 * the new one.
 */
export const inferSwitched = (routing: SplitRoutingState): string =>
  `Agent Tavik inference (**Brain**) switched to **${routing.inferenceTarget}** ($0.00). Tools continue running on ${toolsOf(routing)}.`

export const execSwitched = (routing: SplitRoutingState): string =>
  `Agent Tavik tool execution (**Tools**) switched to ${toolsOf(routing)}. Inference continues streaming from **${routing.inferenceTarget}** ($0.00).`

export function execStatus(routing: SplitRoutingState, hosts: readonly ConnectedHostSummary[]): string {
  const labels = hosts.map(({ hostLabel }) => `\`${hostLabel}\``)
  // Blank lines make each entry its own paragraph, since Markdown would run single line breaks
  // together.
  return [
    `Agent Tavik Execution World (**Tools**): ${toolsOf(routing)}`,
    ...(labels.length > 0 ? [`Connected hosts: ${labels.join(', ')}`] : []),
    'Switch with `/exec local` or `/exec <host> [path]`.',
  ].join('\n\n')
}

export function inferList(routing: SplitRoutingState, hosts: readonly ConnectedHostSummary[]): string {
  const { inferenceTarget } = routing
  // Still names the active targets, because inference may be local or on a rented GPU while no
  // host is listed.
  if (hosts.length === 0) {
    return `No connected Tailscale inference hosts detected.\n\nActive Brain: **${inferenceTarget}** · Active Tools: ${toolsOf(routing)} · **$0.00**`
  }
  // The empty entry puts a blank line after the list; without it Markdown would draw the last line
  // into the last host's item.
  return [
    'Connected Tailscale inference hosts:',
    ...hosts.map(hostLine),
    '',
    `Active Brain: **${inferenceTarget}** · Switch with \`/infer <host>\` or \`/infer local\`.`,
  ].join('\n')
}

function hostLine(host: ConnectedHostSummary): string {
  // The default steps in only for an undefined gpuName.
  const { backend, baseUrl, gpuName = 'GPU', hostLabel, measuredTokPerSec, rttMs, state, tailnetIpv4 } = host
  // A speed of 0 is left out like a missing one, but a round trip of 0 is a real measurement and
  // shows as "0.0 ms RTT". A speed of 41.26 shows as "41.3 tok/s".
  const facts = [
    ...[backend.toUpperCase(), gpuName, state],
    ...(measuredTokPerSec ? [`${measuredTokPerSec.toFixed(1)} tok/s`] : []),
    ...(rttMs === undefined ? [] : [`${rttMs.toFixed(1)} ms RTT`]),
    '$0.00',
  ]
  return `- **${hostLabel}** (\`${tailnetIpv4 ?? baseUrl}\`) — ${facts.join(' · ')}`
}

/**
 * A null cloud drops the tunnel line and leaves the others in place.
 */
export function inferStatus(routing: SplitRoutingState, cloud: CloudGpuSummary | null): string {
  const { executionCwd, executionTarget, failoverPolicy, inferenceTarget, secretEgressPolicy } = routing
  return [
    'Agent Tavik Split Routing Status:',
    `- **Brain (Inference):** \`${inferenceTarget}\` ($0.00)`,
    ...(cloud ? [cloudLine(cloud)] : []),
    `- **Tools (Execution):** \`${executionTarget}\` (\`${executionCwd}\`)`,
    `- ${egressWords[secretEgressPolicy]}`,
    `- ${failoverWords[failoverPolicy]}`,
    '',
    'Switch with `/infer local` or `/infer <host>`; `/infer list` names the hosts.',
  ].join('\n')
}

/**
 * Doesn't look at `ok`, so the caller has to deal with a failed qualification first. The note
 * comes with the local target, for which qualifyInferenceHost measures nothing.
 */
export function hostQualified({ hostLabel, note, rttMs, tokPerSec }: HostQualification): string {
  if (note) return note // nothing was tried
  const facts = [
    ...(tokPerSec === undefined ? [] : [`${tokPerSec.toFixed(1)} tok/s`]),
    ...(rttMs === undefined ? [] : [`${rttMs.toFixed(1)} ms RTT`]),
  ]
  // The colon belongs to the facts: 40 tok/s and 12.34 ms end in ": 40.0 tok/s · 12.3 ms RTT.", no
  // facts in a plain full stop.
  return `Qualification passed for **${hostLabel}**${facts.length > 0 ? `: ${facts.join(' · ')}` : ''}.`
}

/**
 * Keyed by the policy type, so a policy added there doesn't compile until it has its words here.
 */
const egressWords: Readonly<Record<SplitRoutingState['secretEgressPolicy'], string>> = {
  scrub_secrets: 'Secrets are removed before sending',
  raw_owner_only: 'Only your own computers get secrets',
}

/**
 * Shared by two policies, as resolveFallbackRemoteRoute singles out only `fail_closed`.
 */
const takesOver = 'When the model here fails, another computer of yours takes over and the chat says which'
const failoverWords: Readonly<Record<SplitRoutingState['failoverPolicy'], string>> = {
  ask: takesOver,
  fallback_local: takesOver,
  fail_closed: 'When the chosen model is away, no other one takes over',
}

function cloudLine(cloud: CloudGpuSummary): string {
  const { backend, gpuName, hostLabel, kexMode, kind, transportPath, zdr } = cloud
  // The lookup builds all three labels before it picks one, so directUdp runs for a relay too and
  // has to cope with a missing round trip.
  const path = { relay: 'Relay', direct_udp: directUdp(cloud), https_pinned: 'HTTPS Pinned' }[transportPath]
  return [
    `- **Cloud GPU Tunnel:** \`${kind}\``,
    `**${hostLabel}**${gpuName ? ` (${gpuName})` : ''}`,
    `\`${path}\``,
    ...(kexMode ? [kexMode === 'x25519_v1' ? '`X25519`' : '`ML-KEM-768`'] : []),
    `\`${backend}\``,
    `ZDR \`${zdr ? 'ON' : 'OFF'}\``,
    'Secret Scrubbing **ON**',
  ].join(' · ')
}

/**
 * The round trip may not be known yet; then the label stands without a number. 8.04 gives "Direct
 * UDP (8.0 ms)".
 */
const directUdp = ({ directUdpRttMs }: CloudGpuSummary) =>
  directUdpRttMs === undefined ? 'Direct UDP' : `Direct UDP (${directUdpRttMs.toFixed(1)} ms)`

export function cloudConnected(cloud: CloudGpuSummary, folder: string): string {
  // With this default, a missing attestation and an explicit `none` both leave out the attestation
  // line.
  const { attestationKind = 'none', backend, gpuName, hostLabel, kexMode, transportPath, zdr } = cloud
  const path = transportPath === 'direct_udp' ? directUdp(cloud) : 'Relay — upgrading Direct UDP'
  const keys = kexMode === 'hybrid_x25519_mlkem768_v2' ? 'X25519+ML-KEM-768' : 'X25519+HKDF'
  return [
    'Connected to Cloud GPU via E2EE Tunnel (invite burned & redacted).',
    `- **Brain:** ${gpuName ?? hostLabel} (\`${backend}\`, \`ZDR: ${zdr ? 'ON (RAM-only)' : 'OFF'}\`)`,
    `- **Transport:** \`${path}\` (ChaCha20-Poly1305 · ${keys}) · **Trust Tier:** \`external_cloud\` (Secret Scrubbing **ON**)`,
    ...(attestationKind === 'none' ? [] : [`- **Confidential Attestation:** \`${attestationKind}\` verified`]),
    `- **Hands:** Local repo (\`${folder}\`, 0 MB local GPU VRAM)`,
    '',
    'Run `/infer disconnect` or `/infer local` at any time to tear down the tunnel and return to local inference.',
  ].join('\n')
}

/**
 * Takes what disconnectCloudGpu returned; asking for the active tunnel afterwards would find it
 * gone.
 */
export const cloudDisconnected = (wasConnected: boolean): string =>
  wasConnected
    ? 'Disconnected Cloud GPU E2EE tunnel and reverted Agent Tavik to local inference.'
    : 'No active Cloud GPU tunnel; Agent Tavik is routed to local inference.'
