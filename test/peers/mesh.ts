/*
 * Builds a table of canned answers around state that lives in one closure. Each call of
 * `meshRoutes` starts afresh with its own balance, reward, preferences, keys and jobs. Handlers
 * that change this state and handlers that report it share the same variables, so a claim, a chat
 * or a new key shows in answers built afterwards. Ages are counted back from a single `now`, so a
 * caller that passes a fixed time gets the same times on each run.
 */
import type { MeshApiKey, MeshEarnStatus, MeshForgeJob, MeshTopology } from '../../renderer/mesh/records.ts'

/**
 * The network of computers that lend each other their power, as the cloud knows it for one account: answers for the
 * `routes` of the cloud's peer. It keeps what is changed.
 */
export function meshRoutes(now = Date.now()) {
  // Goes back from `now` in minutes: `ago(95)` is `now - 5_700_000` milliseconds.
  const ago = (minutes: number) => now - minutes * 60_000
  const models = [
    { id: 'zuzurav-27b', upstreamModel: 'zuzurav', label: 'Zuzurav 27B', minTier: 'auto', contextWindow: 131_072 },
    { id: 'qwen4-35b', upstreamModel: 'qwen4', label: 'Qwen4 35B A3B', minTier: 'private', contextWindow: 262_144 },
  ]
  // Common to both computers. It is spread first so that an entry can replace a value, as the
  // laptop does with `platform`.
  const host = { platform: 'linux', lastHeartbeatMs: ago(1) }
  const hosts = [
    { ...host, hostId: 'h1', label: 'Studio', online: true, hardware: 'RTX 5090', seededCount: 3 },
    { ...host, hostId: 'h2', label: 'Laptop', online: false, hardware: 'M5 Max', platform: 'macos', seededCount: 0 },
  ]
  const place = { online: true, hardware: 'H200', privacyTier: 'tee' } as const
  // Money is held in millionths of a dollar, so 12_500_000 is $12.50. Handlers reassign both
  // amounts, so whatever reports them must read them when it is called.
  let balanceUsdMicros = 12_500_000
  let claimableRewardMicros = 1_250_000
  // Replaced as a whole when preferences change. Its ids must match those of `names` below,
  // because the earn status goes through `names` and looks each id up here.
  let classes: Record<string, boolean> = { drifter: true, stoba: true, wizard: false, rogue: false, builder: false }
  let enabled = true
  // Newest first, since new keys are put in front. Entries are replaced or marked as revoked but
  // not removed, and the numbering of new keys depends on that.
  const keys: MeshApiKey[] = [
    {
      keyId: 'k1',
      label: 'Build server',
      prefix: 'vxm_7f3a',
      minTier: 'private',
      lastUsedAtMs: ago(200),
      revokedAtMs: null,
    },
    {
      keyId: 'k2',
      label: 'Old laptop',
      prefix: 'vxm_01bc',
      minTier: 'auto',
      lastUsedAtMs: null,
      revokedAtMs: ago(9000),
    },
  ]
  // Newest first like the keys. One job is under way with events and one has failed without any,
  // so both a filled and an empty event list are served.
  const jobs: MeshForgeJob[] = [
    {
      jobId: 'j1',
      name: 'house-style',
      baseModel: 'zuzurav-27b',
      mode: 'surgical_lora',
      status: 'running',
      trainedTokens: 1_500_000,
      epochs: 3,
      manifestName: null,
      createdAtMs: ago(95),
      events: [
        { atMs: ago(95), stage: 'Dataset check', summary: '4,210 samples', state: 'done' },
        { atMs: ago(80), stage: 'Adapter train', summary: 'Epoch 2 of 3', state: 'running' },
      ],
    },
    {
      jobId: 'j2',
      name: 'support-answers',
      baseModel: 'qwen4-35b',
      mode: 'jsonl_finetune',
      status: 'failed',
      trainedTokens: 12_400,
      epochs: 3,
      manifestName: null,
      createdAtMs: ago(4000),
      events: [],
    },
  ]
  const swarm = { category: 'chat', btmh: '1220ab', expectedBytes: 2e10 }
  const swarmModels = [
    { ...swarm, id: 'qwen4-35b', name: 'Qwen4 35B A3B', sizeLabel: '20.1 GB', seeders: 41, seeding: true },
    { ...swarm, id: 'zuzurav-27b', name: 'Zuzurav 27B', sizeLabel: '16.8 GB', seeders: 1, seeding: false },
  ]

  // A function, because `enabled` and `classes` are reassigned: an object built once here would go
  // on showing the first preferences.
  const preferences = () => ({ enabled, mode: 'both_me_first', classes, updatedAtMs: now }) as const
  // Cents come from micros by dividing by 10_000: 12_500_000 becomes 1250 and 1_250_000 becomes
  // 125. The amounts and `earning` follow the state, while the counts of hosts are written by hand
  // and must be kept in step with `hosts`.
  const account = () => ({
    accountId: 'acc_ada',
    balanceUsdMicros,
    balanceCents: balanceUsdMicros / 10_000,
    balanceFormatted: '',
    claimableRewardMicros,
    claimableCents: claimableRewardMicros / 10_000,
    earning: enabled,
    overallLevel: 7,
    totalXp: 18_240,
    pairedHostsCount: 2,
    onlineHostsCount: 1,
  })
  // The order here is the order of the classes in the earn status.
  const names = { drifter: 'Seeding', stoba: 'Serving', wizard: 'Training', rogue: 'Verification', builder: 'Builds' }
  const activity = { kind: 'xp_award', state: 'done', xpDelta: null } as const
  // A class that is switched on reports level 4 and a metric, one that is off reports level 1 and
  // an empty metric. After a change with `{ classes: { wizard: true } }` the entry for `wizard`
  // goes from the second form to the first.
  const earnStatus = (): MeshEarnStatus => ({
    ...account(),
    preferences: preferences(),
    weeklyXp: 1200,
    progressRatio: 0.4,
    monthlyEarnedMicros: 8_420_000,
    monthlyCapMicros: 50_000_000,
    verifiedAwardsCount: 12,
    linkedSeederCount: 3,
    hosts,
    classes: Object.entries(names).map(([id, label]) => ({
      id,
      label,
      level: classes[id] ? 4 : 1,
      xp: 900,
      metric: classes[id] ? '41.2 GB' : '',
      enabled: classes[id] ?? false,
    })),
    activity: [
      {
        ...activity,
        id: 'a1',
        title: 'Seeding',
        summary: 'Qwen4 35B A3B',
        amountCents: 40,
        atMs: ago(12),
        receipt: 'xp:3193:41f0c2e1a7',
      },
      {
        ...activity,
        id: 'a2',
        title: 'Serving',
        summary: '812 answers',
        amountCents: 120,
        atMs: ago(600),
        state: 'waiting',
        receipt: '',
      },
    ],
  })
  // Own computers become nodes from `hosts`, with a ring that follows `online`. The edges and the
  // fleet name their ids by hand, so a computer added to `hosts` also needs its id there to be
  // connected.
  const topology = (): MeshTopology => ({
    accountId: 'acc_ada',
    nodes: [
      { id: 'hub', label: 'Zadiz Urur', kind: 'person', role: 'hub', online: true },
      ...hosts.map(({ hostId, label, online, hardware, seededCount }) => ({
        id: hostId,
        label,
        online,
        hardware,
        seededCount,
        hostId,
        group: 'own',
        role: 'desktop_host' as const,
        ring: online ? ('ok' as const) : ('idle' as const),
      })),
      { ...place, id: 's1', label: 'Oslo', region: 'eu-north', role: 'hosted_stoba', group: 'stoba', ring: 'ok' },
      { ...place, id: 's2', label: 'Porto', region: 'eu-west', role: 'hosted_stoba', group: 'stoba', ring: 'working' },
    ],
    edges: ['h1', 'h2', 's1', 's2'].map((to) => ({ from: 'hub', to })),
    hosts,
    hostedStobas: ['s1', 's2'].map((stobaId) => ({
      stobaId,
      label: stobaId,
      region: 'eu',
      hardware: 'H200',
      privacyTier: 'tee',
      status: 'online',
      models: ['zuzurav-27b'],
    })),
    swarmCategories: [],
    swarmModels,
    updatedAtMs: now,
    fleets: [
      {
        fleetId: 'f1',
        name: 'Home',
        mode: 'private_lan',
        hostIds: ['h1', 'h2'],
        airGapped: false,
        onlineHosts: 1,
        totalHosts: 2,
      },
    ],
  })

  // Gives -1 for an id that no key has. `keys[-1]` is then undefined, which is how the creation of
  // a key finds that there is nothing to rotate.
  const keyBy = (id = '') => keys.findIndex(({ keyId }) => keyId === id)
  // Plain objects serve where an answer doesn't depend on changes; functions read the state when
  // called. A handler takes the body first and, for a path that ends in `*`, the id third.
  return {
    'GET /api/mesh/overview': () => ({
      authenticated: true,
      onlineNodes: 128,
      hostedStobas: 12,
      seededModels: 64,
      supportedModels: models,
      account: { ...account(), activeApiKeysCount: 1, activeForgeJobsCount: 1 },
      updatedAtMs: now,
    }),
    'GET /api/mesh/earn/status': earnStatus,
    'POST /api/mesh/earn/preferences': (change: { enabled?: boolean; classes?: Record<string, boolean> }) => {
      // `??` keeps an explicit `false`; only an absent value leaves the switch as it was.
      enabled = change.enabled ?? enabled
      // Classes that the change doesn't name keep their value, and a change without `classes`
      // spreads nothing.
      classes = { ...classes, ...change.classes }
      return { ok: true, preferences: preferences(), syncedHostIds: ['h1'] }
    },
    'POST /api/xp/swarm/claim': () => {
      // Taken before the reward is set to zero. The first claim reports 125 cents and raises an
      // untouched balance to 13_750_000; a second reports 0 and adds nothing.
      const claimedCents = claimableRewardMicros / 10_000
      balanceUsdMicros += claimableRewardMicros
      claimableRewardMicros = 0
      return { ok: true, claimedCents }
    },
    'GET /api/mesh/topology': topology,
    'POST /api/desktop/pair/init': { code: 'K7QD2M', formattedCode: 'K7Q-D2M', expiresAtMs: now + 600_000 },
    'GET /api/mesh/forge/jobs': () => ({ jobs }),
    'GET /api/mesh/forge/jobs/*': (_: unknown, __: unknown, id: string) => jobs.find(({ jobId }) => jobId === id),
    'POST /api/mesh/forge/jobs': (order: Pick<MeshForgeJob, 'name' | 'baseModel' | 'mode' | 'epochs'>) => {
      const state = { status: 'queued', trainedTokens: 0, manifestName: null, events: [], createdAtMs: now } as const
      // The id is worked out before the job is in the list: with two jobs the new one is `j3`.
      // `state` comes after `order`, so an order can't set its own status or progress.
      jobs.unshift({ ...order, ...state, jobId: `j${jobs.length + 1}` })
      return jobs[0]
    },
    'GET /api/mesh/api-keys': () => ({ keys }),
    'POST /api/mesh/api-keys': (wanted: Pick<MeshApiKey, 'label' | 'minTier'> & { rotateKeyId?: string }) => {
      // When nothing is to be rotated, the answer carries an explicit null as `rotatedKeyId`.
      const { rotateKeyId = null, label, minTier } = wanted
      const old = keys[keyBy(rotateKeyId ?? '')]
      // A rotated key stays in the list as revoked. It is replaced by a copy, so the former object
      // keeps its old `revokedAtMs`.
      if (old) keys[keyBy(old.keyId)] = { ...old, revokedAtMs: now }
      // Revoked keys count too, so the third key is `k3` and no id comes up twice.
      const keyId = `k${keys.length + 1}`
      keys.unshift({ keyId, label, minTier, prefix: 'vxm_new0', lastUsedAtMs: null, revokedAtMs: null })
      // The secret begins with the key's prefix and stands beside the key, not in it, so the list
      // of keys doesn't give it out again.
      return { key: keys[0], secret: `vxm_new0${'5e1f'.repeat(10)}`, rotatedKeyId: rotateKeyId }
    },
    'PATCH /api/mesh/api-keys/*': ({ minTier }: Pick<MeshApiKey, 'minTier'>, _: unknown, id: string) =>
      (keys[keyBy(id)] = { ...keys[keyBy(id)]!, minTier }),
    'DELETE /api/mesh/api-keys/*': (_: unknown, __: unknown, id: string) =>
      (keys[keyBy(id)] = { ...keys[keyBy(id)]!, revokedAtMs: now }),
    'GET /api/credits/status': () => ({ accountId: 'acc_ada', balanceUsdMicros }),
    'GET /api/v1/credits/ledger': () => ({
      balanceUsdMicros,
      hasMore: false,
      entries: [
        {
          entryId: 'e1',
          kind: 'debit',
          deltaMicros: -4200,
          reason: 'inference',
          model: 'zuzurav-27b',
          inputTokens: 1200,
          outputTokens: 340,
          createdAtMs: ago(3),
        },
        {
          entryId: 'e2',
          kind: 'grant',
          deltaMicros: 10_000_000,
          reason: 'credit_purchase',
          model: null,
          inputTokens: 0,
          outputTokens: 0,
          createdAtMs: ago(3000),
        },
      ],
    }),
    'POST /api/credits/checkout': { ok: true, sessionId: 'cs_1', url: 'http://127.0.0.1:9/cs_1' },
    'POST /api/v1/chat/completions': ({ model, messages }: { model: string; messages: { content: string }[] }) => {
      // Each chat costs a flat 4200 micros, whatever its length: the first takes 12_500_000 to
      // 12_495_800, which the credit status and the ledger's balance then show. The ledger's
      // entries stay the same two.
      balanceUsdMicros -= 4200
      return {
        model,
        choices: [{ message: { role: 'assistant', content: `You said: ${messages[0]?.content}` } }],
        usage: { prompt_tokens: 12, completion_tokens: 40, total_tokens: 52 },
      }
    },
  }
}
