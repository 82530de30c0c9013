/*
 * Turns a list of categories with their seeders, downloaders and top models into a drawing of
 * groups joined by flows. Each entry is read into a `Category` first, and the sums over all of
 * them feed the peer states and the flows that lead there. The tracker and the DHT bands are fixed
 * groups, the same in each drawing. Groups and flows are made by separate functions and meet only
 * through the ids, so an id changed in one place must change in the other.
 */
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '../json/fields.ts'

/** How people find and share models all over the world: who tells them of each other, how many there are, and of what. */
export interface SwarmPyramid {
  readonly version: 1
  readonly generatedAt: string
  readonly hours: number
  readonly totals: { readonly models: number; readonly peers: number; readonly categories: number }
  /** In the order in which they are drawn. */
  readonly groups: readonly SwarmPyramidGroup[]
  readonly flows: readonly SwarmPyramidFlow[]
  readonly legend: readonly { readonly color: string; readonly label: string }[]
}

/** Places are in units of the drawing; y grows downward. */
export interface SwarmPyramidGroup {
  /**
   * `tracker` stands alone; the others begin with `b:`, `s:` or `c:`, so a category can't clash
   * with them, whatever its name.
   */
  readonly id: string
  readonly kind: 'tracker' | 'dht-band' | 'peer-state' | 'category'
  readonly label: string
  readonly x: number
  readonly y: number
  readonly color: string
  /**
   * Only categories fill in `topModels` and `models`; the other groups have just `lines`.
   */
  readonly details?: {
    readonly lines?: readonly string[]
    readonly topModels?: readonly string[]
    readonly models?: number
  }
}

export interface SwarmPyramidFlow {
  /**
   * `from` and `to` hold ids of groups.
   */
  readonly from: string
  readonly to: string
  readonly kind: 'tracker' | 'dht' | 'swarm'
  readonly count: number
  readonly color: string
}

interface Category {
  readonly name: string
  readonly seeders: number
  readonly downloaders: number
  readonly topModels: readonly string[]
}

/**
 * The keys `tracker` and `dht` are also kinds of flow: `flowsToPeers` looks its colour up by kind.
 */
const colors = { tracker: '#f59e0b', dht: '#38bdf8', seeder: '#22c55e', downloading: '#3b82f6', category: '#a855f7' }

/** Draws what the Driftmark catalogue says of its categories. Null when that is no list. */
export function buildSwarmPyramid(told: unknown, generatedAt = new Date()): SwarmPyramid | null {
  if (!Array.isArray(told)) return null
  const categories = listOf(told, readCategory)
  // A peer that is counted in two categories counts twice in the sum.
  const sum = (state: 'seeders' | 'downloaders') => categories.reduce((total, category) => total + category[state], 0)
  const seeders = sum('seeders')
  const downloaders = sum('downloaders')
  // `totals.models` counts the different names among the top models, not all models of a category:
  // two lists that share one name of three each give 5.
  return {
    version: 1,
    generatedAt: generatedAt.toISOString(),
    hours: 24,
    totals: {
      models: new Set(categories.flatMap(({ topModels }) => topModels)).size,
      peers: seeders + downloaders,
      categories: categories.length,
    },
    groups: [...waysToPeers, ...peerStates(seeders, downloaders, categories.length), ...categories.map(categoryGroup)],
    flows: [...flowsToPeers(seeders, downloaders), ...categories.flatMap(categoryFlows)],
    legend: [
      { color: colors.tracker, label: 'Tracker' },
      { color: colors.dht, label: 'DHT bands' },
      { color: colors.seeder, label: 'Seeding' },
      { color: colors.downloading, label: 'Downloading' },
      { color: colors.category, label: 'Model categories' },
    ],
  }
}

function readCategory(value: unknown): Category | undefined {
  const told = recordOf(value)
  const name = trimmedTextOf(told?.name)
  if (!told || !name) return
  // Counts may come as text: "12.9" ends as 12 and -3 as 0. What gives no number counts as 0, so a
  // bad count doesn't cost the category its place.
  const amount = (given: unknown) => Math.max(0, Math.trunc(numberOf(Number(given)) ?? 0))
  // Trimming only decides whether a name is blank; the name that is kept comes from `textOf`.
  const topModels = listOf(told.topModels, (model) => (trimmedTextOf(model) ? textOf(model) : undefined))
  return { name, seeders: amount(told.seeders), downloaders: amount(told.downloaders), topModels }
}

/**
 * The order matters: the index becomes the id, `b:0` to `b:3`, and the height, 0 to 270. A fifth
 * band would land at 360, the row of the peer states, and `flowsToPeers` names the bands by these
 * ids.
 */
const bands = [
  ['far', 'far XOR band.'],
  ['middle', 'middle XOR band.'],
  ['near', 'near XOR band.'],
  ['closest', 'closest peers to infohash.'],
] as const

const waysToPeers: readonly SwarmPyramidGroup[] = [
  {
    id: 'tracker',
    kind: 'tracker',
    label: 'Drift Mark',
    x: 120,
    y: 0,
    color: colors.tracker,
    details: { lines: ['Public BEP 52 tracker announcements.'] },
  },
  ...bands.map(([name, text], index) => ({
    id: `b:${index}`,
    kind: 'dht-band' as const,
    label: `DHT: ${name}`,
    x: -120,
    y: 90 * index,
    color: colors.dht,
    details: { lines: [`Mainline DHT routing table — ${text}`] },
  })),
]

/**
 * The locale is fixed, so 1234567 reads "1,234,567" whatever the machine's own settings.
 */
const grouped = (count: number) => count.toLocaleString('en-US')

function peerStates(seeders: number, downloaders: number, categories: number): SwarmPyramidGroup[] {
  const across = `across ${categories} categories.`
  return [
    {
      id: 's:downloading',
      kind: 'peer-state',
      label: 'Downloading',
      x: -95,
      y: 360,
      color: colors.downloading,
      details: { lines: [`${grouped(downloaders)} active downloaders ${across}`] },
    },
    {
      id: 's:seeder',
      kind: 'peer-state',
      label: 'Seeding',
      x: 95,
      y: 360,
      color: colors.seeder,
      details: {
        lines: ['Has every verified piece of the model.', `${grouped(seeders)} active seeders ${across}`],
      },
    },
  ]
}

/** From the middle outwards, right and left in turn. */
function categoryGroup({ name, seeders, downloaders, topModels }: Category, index: number): SwarmPyramidGroup {
  const word = seeders === 1 ? 'seeder' : 'seeders'
  // For indexes 0 to 4, `x` is 0, 70, -70, 140, -140. Index 0 has a case of its own because
  // `-index / 2` would give -0.
  return {
    id: `c:${name}`,
    kind: 'category',
    label: name,
    y: 495,
    color: colors.category,
    x: 70 * (index % 2 === 1 ? (index + 1) / 2 : index === 0 ? 0 : -index / 2),
    details: {
      lines: [`${grouped(seeders)} ${word} · ${grouped(downloaders)} downloading`],
      topModels,
      models: topModels.length,
    },
  }
}

/** Nobody counts them: shares of all peers stand for how many come each way, and for the DHT what it usually holds. */
function flowsToPeers(seeders: number, downloaders: number): SwarmPyramidFlow[] {
  const flow = (from: string, to: string, count: number): SwarmPyramidFlow => {
    const kind = from === 'tracker' ? 'tracker' : 'dht'
    // At least 1, so a line stays even when its share rounds to nothing: 0.01 of 20 seeders is
    // 0.2, which would be 0.
    return { from, to, kind, count: Math.max(1, Math.round(count)), color: colors[kind] }
  }
  // With 1000 seeders the tracker brings 650, `b:1` 10, `b:2` 300 and `b:3` 50. The flows between
  // bands are constants that don't follow the catalogue, and `b:0` leads only to the next band.
  return [
    flow('tracker', 's:seeder', 0.65 * seeders),
    flow('tracker', 's:downloading', 0.7 * downloaders),
    flow('b:0', 'b:1', 7_327_949),
    flow('b:1', 'b:2', 5_538_701),
    flow('b:2', 'b:3', 305_965),
    flow('b:1', 's:seeder', 0.01 * seeders),
    flow('b:2', 's:seeder', 0.3 * seeders),
    flow('b:3', 's:seeder', 0.05 * seeders),
    flow('b:2', 's:downloading', 0.25 * downloaders),
    flow('b:3', 's:downloading', 0.05 * downloaders),
  ]
}

function categoryFlows({ name, seeders, downloaders }: Category): SwarmPyramidFlow[] {
  const to = `c:${name}`
  const flows: SwarmPyramidFlow[] = [
    { from: 's:seeder', to, kind: 'swarm', count: seeders, color: colors.seeder },
    { from: 's:downloading', to, kind: 'swarm', count: downloaders, color: colors.downloading },
  ]
  // Unlike the flows above, an empty one is dropped: a category without peers is still drawn, but
  // nothing leads to it.
  return flows.filter(({ count }) => count > 0)
}
