/** A file that tells newcomers what a project is and where it begins. */
export interface Landmark {
  /** From the workspace, with "/" between the names. */
  readonly path: string
  readonly category: 'governance' | 'docs' | 'schema' | 'manifest' | 'build' | 'entrypoint'
  /**
   * Serves only for ranking: the higher score comes first and so gets its share of the map's
   * budget earlier.
   */
  readonly score: number
}

/**
 * Counted in folders above the file: "a/b/c/d/main.ts" is still looked at, one folder further down
 * is not.
 */
const deepest = 4
const usualCount = 100

const governance = new Set(['AGENTS.md', 'CLAUDE.md', 'INVARIANTS.md', 'CONTRIBUTING.md', 'SECURITY.md'])
const guides = new Set(['docs/REPO-MAP.md', 'vesk/start-here.md'])
const registries = new Set(['protocols/proto/registry.json', 'proto/registry.json'])
const schemas = new Set(['schema.ts', 'schema.prisma', 'schema.graphql', 'schema.sql'])
const manifests = new Set([
  ...['package.json', 'pnpm-workspace.yaml', 'Cargo.toml', 'pyproject.toml', 'go.mod', 'deno.json', 'tsconfig.json'],
  ...['Gemfile', 'composer.json', 'mix.exs', 'pom.xml', 'build.gradle', 'build.gradle.kts', 'CMakeLists.txt'],
  'contexts.txt',
])
const builds = new Set(['build.sh', 'install.sh', 'check.sh', 'Makefile', 'flake.nix', 'Dockerfile'])
const entries = new Set([
  ...['index.ts', 'index.tsx', 'index.py', 'main.ts', 'main.py', 'main.rs', 'main.go', 'main.vesk', 'lib.rs', 'mod.rs'],
  ...['app.ts', 'app.py', 'server.ts', 'server.py', 'cli.ts', 'cli.py', 'router.ts', 'router.py', 'routes.ts'],
  ...['routes.py', 'entry.server.ts', 'entry.bare.ts', 'desktop.ts', 'VantrelEngine.ts', 'apiRoutes.ts'],
  'routeAuth.ts',
])
/**
 * The word must end the name and begin it or follow a sign: "user_service.py" fits, "observer.ts"
 * doesn't, though it ends in "server.ts".
 */
const service =
  /(^|[_.-])(router|routes|server|engine|service|handler|controller|gateway|dispatch|ledger)\.(ts|tsx|py|rs|go|vesk|swift)$/i
/**
 * Tested on the whole path, so a folder "tests" at any level counts. Only entry points are held
 * against it; a schema below "tests" remains a landmark.
 */
const test = /(^|\/)test_|(^|\/)(tests|__tests__)\/|\.test\.|\.spec\.|_test\./i

/** The first that fits decides. Files near the root say more. */
const kinds: readonly {
  readonly category: Landmark['category']
  readonly fits: (path: string, name: string, depth: number) => boolean
  readonly score: (depth: number) => number
}[] = [
  { category: 'governance', fits: (_, name, depth) => depth === 0 && governance.has(name), score: () => 1000 },
  { category: 'docs', fits: (path) => guides.has(path), score: () => 960 },
  { category: 'docs', fits: (path) => path === 'README.md', score: () => 950 },
  {
    category: 'schema',
    fits: (path, name, depth) => depth <= 3 && (registries.has(path) || schemas.has(name)),
    score: (depth) => 890 - 35 * depth,
  },
  {
    category: 'governance',
    // In the root the first kind has already taken this file with 1000, so this one yields 815 or
    // 770 for depths 1 and 2.
    fits: (_, name, depth) => depth <= 2 && name === 'INVARIANTS.md',
    score: (depth) => 860 - 45 * depth,
  },
  {
    category: 'manifest',
    // Gives 850 in the root and 795 one folder down. Manifests at depth 2 have a kind of their own
    // with 690, below even an entry file at depth 4, which has 710.
    fits: (_, name, depth) => depth <= 1 && manifests.has(name),
    score: (depth) => 850 - 55 * depth,
  },
  { category: 'build', fits: (_, name, depth) => depth <= 2 && builds.has(name), score: (depth) => 820 - 50 * depth },
  { category: 'entrypoint', fits: (path, name) => entries.has(name) && !test.test(path), score: (d) => 830 - 30 * d },
  { category: 'entrypoint', fits: (path, name) => service.test(name) && !test.test(path), score: (d) => 800 - 30 * d },
  { category: 'manifest', fits: (_, name, depth) => depth === 2 && manifests.has(name), score: () => 690 },
  {
    category: 'docs',
    fits: (_, name, depth) => depth <= 2 && name === 'README.md',
    score: (depth) => 680 - 40 * depth,
  },
]

export function classifyLandmarkPath(path: string): Landmark | undefined {
  const depth = depthOf(path)
  const name = path.slice(path.lastIndexOf('/') + 1)
  // Since the first fit wins, the order of `kinds` matters: a new kind placed before others can
  // take files from them.
  const kind = depth <= deepest ? kinds.find(({ fits }) => fits(path, name, depth)) : undefined
  return kind && { path, category: kind.category, score: kind.score(depth) }
}

/** The best first. */
export function selectLandmarks(paths: Iterable<string>, maxLandmarks = usualCount): Landmark[] {
  const found: Landmark[] = []
  for (const path of paths) {
    const landmark = classifyLandmarkPath(path)
    if (landmark) found.push(landmark)
  }
  // Equal scores are ordered by path, so the same files give the same list in whatever order they
  // come. At least one is kept: a limit of 0 acts as 1, and 2.7 as 2.
  return found
    .sort((a, b) => b.score - a.score || byCodeUnits(a.path, b.path))
    .slice(0, Math.max(1, Math.floor(maxLandmarks)))
}

const mapHeading = '# Workspace Structural Map (captured at session start)\nKey landmarks:'
const usualBytes = 1500
const smallestBudget = 120
/** A small folder is seen at a glance. */
const fewestFiles = 12
const mostDeepManifests = 4

/** What an agent reads of a folder before it looks around; "" when that wouldn't help. */
export function renderStructuralMap(landmarks: readonly Landmark[], budget = usualBytes, fileCount?: number): string {
  // A budget of exactly 120 already gives nothing. An unknown file count doesn't hold the map
  // back.
  if ((fileCount !== undefined && fileCount < fewestFiles) || budget <= smallestBudget) return ''
  // Must be known before the loop, because the limit on deep manifests holds only if there are
  // entry points to show instead.
  const hasEntries = landmarks.some(({ category }) => category === 'entrypoint')
  const taken: string[] = []
  let bytes = Buffer.byteLength(mapHeading)
  let deepManifests = 0
  for (const { category, path } of landmarks) {
    // The count rises for each manifest at depth 2 or more, also for one that then doesn't fit the
    // budget. The fifth and later ones are passed over.
    if (category === 'manifest' && depthOf(path) >= 2 && ++deepManifests > mostDeepManifests && hasEntries) continue
    const cost = Buffer.byteLength(`\n- ${path}`)
    // Goes on instead of stopping, since a shorter path further down may still fit.
    if (bytes + cost > budget) continue
    bytes += cost
    taken.push(path)
  }
  // Score decides what gets in, but the lines are sorted by path. A heading without any path is
  // never returned.
  return taken.length > 0 ? [mapHeading, ...taken.sort(byCodeUnits).map((path) => `- ${path}`)].join('\n') : ''
}

/**
 * The number of folders above a file: 0 for "a.ts", 2 for "a/b/c.ts".
 */
export const depthOf = (path: string) => path.split('/').length - 1
/**
 * Doesn't depend on the locale, as `localeCompare` would. Folder hashes rest on this order too, so
 * another one would change them.
 */
export const byCodeUnits = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
