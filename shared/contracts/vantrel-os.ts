/*
 * Turns the untyped answers of the signer, the compositor and the virtual machine monitor, and the
 * files that set up the computer, into records with known fields. Small readers for single values
 * are combined by `recordReader`; files pass through `fileReader` first, which gives null when a
 * required text is absent. Most types are derived from the readers with `ReturnType`, so a field
 * added to a reader also appears in the detection and status types that hold its result. The code
 * only shapes values: it opens no file and no socket.
 */
import { numberOf, recordOf, textOf } from '../json/fields.ts'
import {
  flag,
  list,
  maybeFlag,
  maybeNumber,
  maybeRecord,
  maybeText,
  oneOf,
  type Reader,
  recordReader,
  text,
} from '../json/readers.ts'

/**
 * What the services of Vantrel OS, the system of the maker's own appliance, say about it and about themselves. Their
 * names of fields are kept.
 */

/** Other than `number` of the readers, a zero that was said counts: display 0 and port 0 are answers. */
const amount =
  (fallback = 0): Reader<number> =>
  (value) =>
    numberOf(value) ?? fallback

/**
 * `||` instead of `??` makes an empty text count as absent, so that a caller may simply test
 * whether a reason, key or token is there.
 */
const maybeFilled: Reader<string | undefined> = (value) => textOf(value) || undefined

/** Numbers and texts alike: services differ in what they say here. */
const maybeSaid: Reader<string | number | undefined> = (value) => textOf(value) ?? numberOf(value)
/**
 * For fields that must have a value: what is neither text nor number becomes an empty text, while
 * a told 0 stays 0.
 */
const said: Reader<string | number> = (value) => maybeSaid(value) ?? ''

/**
 * Gives a number only when it can be a port: 443 is kept, while 0, 65536 and 80.5 become
 * undefined.
 */
const port: Reader<number | undefined> = (value) => {
  // A missing value is taken as 0, which the range below refuses, so one check covers both.
  const number = numberOf(value) ?? 0
  return Number.isInteger(number) && number >= 1 && number <= 65_535 ? number : undefined
}

const entries = <Value extends object>(read: (value: unknown) => Value) => list(maybeRecord(read))

/** Files without these texts aren't what their name says. */
const fileReader =
  <Value>(required: readonly string[], read: (value: unknown) => Value) =>
  (value: unknown): Value | null => {
    const told = recordOf(value)
    // Presence alone is checked here: the content of `schema` is compared with nothing.
    // `readHostGrant` also asks for `hostname`, the other files for `schema` only.
    return told && required.every((name) => textOf(told[name]) !== undefined) ? read(told) : null
  }

// How the computer is set up, one file each

export const readHostGrant = fileReader(
  ['schema', 'hostname'],
  recordReader({
    schema: text(),
    hostname: text(),
    profile: text(),
    primary_user: text(),
    state_version: text(),
    security: recordReader({
      wheel_needs_password: flag(true),
      git_safe_wildcard: flag(),
      control_port: amount(),
      control_bind: text('127.0.0.1'),
      unprivileged_userns_clone: flag(),
      dmesg_console_off: flag(true),
      allowed_tcp_ports: list(port),
    }),
  }),
)

/**
 * The fallbacks of 600 and 300 seconds apply only when no number was told; a told 0 remains 0. For
 * the limits that fall back to 0, an absent value and a told zero look the same afterwards.
 */
export const readPowerGrant = fileReader(
  ['schema'],
  recordReader({
    schema: text(),
    hostname: text(),
    cpu_rapl_watts: amount(),
    cpu_max_perf_pct: amount(),
    gpu_serving_pct: amount(),
    stoba_enabled: flag(),
    stoba_idle_s: amount(600),
    stoba_rest_s: amount(300),
  }),
)

/**
 * Without numbers of their own the two vsock ports become 10420 and 10421. They are read by
 * `amount`, not `port`, so no range is applied to them.
 */
export const readIsolationGrant = fileReader(
  ['schema'],
  recordReader({
    schema: text(),
    hostname: text(),
    disk_floor_gb: amount(),
    vm_ram_gb: amount(),
    vm_cpus: amount(),
    max_vms: amount(),
    tasks_max: amount(),
    memory_max_gb: amount(),
    vsock_rpc_port: amount(10_420),
    vsock_egress_port: amount(10_421),
  }),
)

const readScreen = recordReader({
  name: text(),
  width: amount(),
  height: amount(),
  refresh_hz: amount(),
  rotation: amount(),
})

/**
 * Only `schema` decides whether the file is accepted; the screens are read one by one with
 * `readScreen`.
 */
export const readScreensGrant = fileReader(
  ['schema'],
  recordReader({ schema: text(), hostname: text(), profile: text(), screens: entries(readScreen) }),
)

export const readUpdateGrant = fileReader(
  ['schema'],
  recordReader({
    schema: text(),
    hostname: text(),
    channel: text('stable'),
    boot_tries: amount(),
    auto_reboot: flag(),
    dual_boot_specialisation: flag(),
  }),
)

/** What shows that the program runs on the appliance, and where its services are. */
export type VantrelOsDetection = {
  readonly detected: boolean
  /**
   * Null when the file lacks one of its required texts, as `fileReader` gives it. Callers have to
   * check each of these five before they look at a field.
   */
  readonly host: ReturnType<typeof readHostGrant>
  readonly power: ReturnType<typeof readPowerGrant>
  readonly isolation: ReturnType<typeof readIsolationGrant>
  readonly screens: ReturnType<typeof readScreensGrant>
  readonly updates: ReturnType<typeof readUpdateGrant>
  readonly sockets: { readonly signer: FoundSocket; readonly compositor: FoundSocket }
  readonly binaries: { readonly vxVmm: FoundBinary; readonly vxUpdate: FoundBinary }
}

/**
 * The type doesn't tie the two members together: a path can be named while `exists` is false.
 */
export type FoundSocket = { readonly path: string | null; readonly exists: boolean }
export type FoundBinary = { readonly name: string; readonly path: string | null; readonly exists: boolean }

// The signer, which holds the computer's key and spending limits

/** What isn't clearly a yes is a no. */
const judged = {
  ok: flag(),
  verdict: oneOf(['allow', 'require_human_approval', 'deny'], 'deny'),
  current_epoch: maybeNumber,
  reason: maybeFilled,
}

/**
 * Shares the judgement with the other answers of the signer. An answer of `ok: true` without a
 * known verdict still reads as `deny`, so `ok` alone doesn't mean that something was allowed. The
 * amounts are optional, so that an unknown limit isn't passed off as a limit of 0.
 */
export const readSignerStatus = recordReader({
  ...judged,
  proto_version: maybeNumber,
  backend: maybeText,
  tpm_present: maybeFlag,
  sealed: maybeFlag,
  pubkey: maybeFilled,
  spent_today_cents: maybeNumber,
  per_tx_cap_cents: maybeNumber,
  daily_cap_cents: maybeNumber,
  pending_approvals: maybeNumber,
  host_uid: maybeNumber,
  peer_uid: maybeNumber,
  peer_pid: maybeNumber,
})

export const readSignerPubkey = recordReader({ ...judged, pubkey: maybeFilled })

/**
 * The event is handed on as it came: its reader returns the record itself, so none of its fields
 * has been checked or given a fallback.
 */
export const readSignature = recordReader({
  ...judged,
  id: maybeText,
  pubkey: maybeFilled,
  sig: maybeText,
  event: maybeRecord((event) => event),
})

export const readSpending = recordReader({
  ...judged,
  approval_id: maybeText,
  amount_cents: maybeNumber,
  spent_today_cents: maybeNumber,
  remaining_daily_cents: maybeNumber,
})

/**
 * `expires_at` may be a number or a text, and its form is kept. Whoever compares it with a clock
 * must handle both.
 */
export const readSessionToken = recordReader({
  ...judged,
  token: maybeFilled,
  granted_ttl_s: maybeNumber,
  expires_at: maybeSaid,
})

/**
 * For answers of which only the judgement matters.
 */
export const readSignerAnswer = recordReader(judged)

/** For whom a session token is. */
export const signerDomains = ['host_session', 'agent_vm', 'stoba_vm', 'untrusted_app'] as const
/**
 * Derived from the list above, so a domain added there is accepted here too.
 */
export type SignerDomain = (typeof signerDomains)[number]

// The compositor, which drives screens and windows

const readHead = recordReader({
  card: said,
  conn: said,
  name: text(),
  panel_w: amount(),
  panel_h: amount(),
  stood_w: amount(),
  stood_h: amount(),
  transform: said,
  x: amount(),
  y: amount(),
  refresh_mhz: amount(),
  crtc: maybeNumber,
  fb_id: maybeNumber,
})

/**
 * `heads` is optional in this step, so that `readCompositorInfo` can notice a missing count.
 * `xwayland_display` falls back to -1 because 0 is a display of its own.
 */
const readCompositorFields = recordReader({
  generation: amount(2),
  type: text('info'),
  session: text(),
  code: maybeFilled,
  heads: maybeNumber,
  bbox_w: amount(),
  bbox_h: amount(),
  active: flag(),
  cpu_readbacks: amount(),
  stuck_keys: amount(),
  drm_cards: amount(),
  drm_master: flag(),
  drm_setcrtcs: amount(),
  drm_pageflips: amount(),
  drm_master_drops: amount(),
  drm_master_reacquires: amount(),
  vt_active_num: amount(),
  vt_sigusr1: maybeNumber,
  vt_sigusr2: maybeNumber,
  vt_switches: amount(),
  wl_clients: amount(),
  wl_commits: amount(),
  shm_commits: amount(),
  dmabuf_commits: amount(),
  dmabuf_imports: amount(),
  dmabuf_presents: amount(),
  prime_imports: amount(),
  fb2_imports: amount(),
  direct_scanouts: amount(),
  virtio_gpu_imports: amount(),
  xwayland_display: amount(-1),
  xwayland_ready: flag(),
  xwayland_windows: amount(),
  head_details: entries(readHead),
})

/**
 * Taken from the function, not from `readCompositorFields`, so that `heads` is a plain number here
 * and not possibly undefined.
 */
export type CompositorInfo = ReturnType<typeof readCompositorInfo>

export function readCompositorInfo(value: unknown) {
  const info = readCompositorFields(value)
  // A told count wins over the list: 3 heads with two details stay 3. Without a count, two details
  // give 2.
  return { ...info, heads: info.heads ?? info.head_details.length }
}

const readWindow = recordReader({
  handle: amount(),
  revision: amount(),
  width: amount(),
  height: amount(),
  focused: flag(),
})

export type CompositorWindows = ReturnType<typeof readCompositorWindows>

/**
 * Has the same leading fields as the compositor's info, but another fallback for `type`, so an
 * answer that doesn't name its type is still labelled by the reader that took it.
 */
export const readCompositorWindows = recordReader({
  generation: amount(2),
  type: text('windows'),
  session: text(),
  code: maybeFilled,
  windows: entries(readWindow),
})

// The monitor of virtual machines, in each of which one run of a tool is shut away

const readRun = recordReader({ run_id: text(), events: amount(), terminal: text('none'), action: text('invalid_log') })

/**
 * A run that says nothing of its action is listed as `invalid_log`, and its end as `none`, so both
 * can be shown without a check for undefined.
 */
export const readVmmRuns = recordReader({ ok: flag(), runs: entries(readRun), error: maybeFilled })

/** Which limit has kept a machine from starting, and what would change it. */
const limit = {
  verdict: maybeText,
  error: maybeText,
  limit_name: maybeText,
  current_value: maybeNumber,
  limit_value: maybeNumber,
  knob: maybeText,
}

/**
 * The fields of `limit` are spread in here and in `readVmmAdmission`, so a refusal for lack of
 * room has one shape whether it answers an order or a question beforehand.
 */
export const readVmmOrder = recordReader({
  ok: flag(),
  run_id: maybeText,
  vm_id: maybeText,
  terminal: maybeText,
  events: maybeNumber,
  reply_raw: maybeText,
  ...limit,
})

/**
 * `jsonl` stays one text; its lines aren't parsed here. The checksum may be a number or a text.
 */
export const readVmmRunEvents = recordReader({
  ok: flag(),
  run_id: maybeText,
  event_count: maybeNumber,
  action: maybeText,
  terminal: maybeText,
  log_checksum: maybeSaid,
  jsonl: maybeText,
  error: maybeText,
})

/**
 * Apart from `ok`, the flags are optional, and undefined means that nothing was said.
 * `may_auto_retry` therefore counts as permission only when it is true, not whenever it isn't
 * false.
 */
export const readVmmStop = recordReader({
  ok: flag(),
  run_id: maybeText,
  action: maybeText,
  terminal: maybeText,
  unknown_outcome: maybeFlag,
  unknown_outcome_tool_id: maybeText,
  may_auto_retry: maybeFlag,
  retry_tool_id: maybeText,
  re_executed: maybeFlag,
  appended_terminal: maybeFlag,
  used_checkpoint: maybeFlag,
  fell_back_to_replay: maybeFlag,
  event_count: maybeNumber,
  error: maybeText,
})

export const readVmmAdmission = recordReader({ ok: flag(), max_vms: maybeNumber, active_vms: maybeNumber, ...limit })

/** What a tool shall do in a machine of its own. */
export type VmmOrder = {
  /**
   * Only the run and the tool are required. The type doesn't say which of the other members a
   * certain tool needs.
   */
  readonly runId: string
  readonly tool: string
  /** Where the runs are kept. */
  readonly stateDir?: string
  readonly vmId?: string
  readonly cid?: number
  readonly unixSock?: string
  readonly cmd?: string
  readonly path?: string
  readonly content?: string
  readonly host?: string
  readonly port?: number
  readonly egressPort?: number
  readonly message?: string
  readonly idempotent?: boolean
  readonly vmRamGb?: number
  readonly vmCpus?: number
}

/** What the updater has left on the disk. */
export type VantrelOsUpdateState = {
  readonly stateDir: string
  /**
   * Null when no commit is known, unlike the two lists below, which are empty when there is
   * nothing to name.
   */
  readonly installedCommit: string | null
  readonly rejectedCommits: readonly string[]
  readonly pinnedCommits: readonly string[]
  /** An update is under way. */
  readonly lockActive: boolean
}

/** All about the appliance. What can't be reached says why in `error`, if it's there at all. */
export type VantrelOsStatus = {
  readonly detected: boolean
  readonly checkedAtMs: number
  readonly detection: VantrelOsDetection
  readonly signer: {
    readonly reachable: boolean
    readonly socketPath: string | null
    readonly status: ReturnType<typeof readSignerStatus> | null
    readonly error: string | null
  }
  readonly compositor: {
    readonly reachable: boolean
    readonly socketPath: string | null
    readonly info: CompositorInfo | null
    /**
     * Not nullable, unlike `info`: a list is needed even when the compositor can't be reached, so
     * a page can go through it without a check.
     */
    readonly windows: CompositorWindows['windows']
    readonly error: string | null
  }
  readonly vmm: {
    readonly available: boolean
    readonly binaryPath: string | null
    readonly runs: ReturnType<typeof readVmmRuns>['runs']
    readonly error: string | null
  }
  readonly updates: {
    readonly available: boolean
    readonly binaryPath: string | null
    /**
     * The same type as `detection.updates`, null included, so `available` and a grant have to be
     * checked separately.
     */
    readonly grant: VantrelOsDetection['updates']
    readonly state: VantrelOsUpdateState | null
  }
}
