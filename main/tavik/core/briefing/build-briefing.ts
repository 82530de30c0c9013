/*
 * Gathers a folder's manifests, its rules and the files a prompt names into one text, cut down to
 * a byte limit. Each piece becomes a chunk, `judge` gives it a fidelity, `fitInto` lowers
 * fidelities until the rendered text fits, and `renderBriefing` writes what is left. The chunk
 * objects keep their identity throughout, which is how the result finds its whole files and its
 * rules again.
 */
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { readFoundFile } from '../../../exec/workspace/found-file.ts'
import {
  type BriefingChunk,
  type ChunkFidelity,
  chunkFidelities,
  defaultStepZeroFidelity,
  type JudgeChunk,
  renderChunk,
} from './chunk-fidelity.ts'
import { type BriefedFile, findPromptTargets } from './prompt-targets.ts'

export interface StepZeroBriefing {
  /** "" when there is nothing to tell. */
  readonly text: string
  /** Files that stand in it whole. */
  readonly files: readonly BriefedFile[]
  /** The folder's rules alone. */
  readonly rules: string
}

const manifests = [
  ...['package.json', 'vesk.toml', 'Cargo.toml', 'pyproject.toml', 'go.mod', 'Gemfile', 'composer.json', 'mix.exs'],
  ...['pom.xml', 'build.gradle', 'build.gradle.kts', 'CMakeLists.txt', 'Makefile'],
]
/**
 * In order of preference: `readRules` stops at the first one it can read, so `AGENTS.md` counts
 * only without the other.
 */
const rulesFiles = ['INVARIANTS.md', 'AGENTS.md']

const note =
  'Note: Any file marked [TARGET_FILE · ... · full] below is already read in full; edit it directly without calling glob, grep, or read first.'

/** What a model should know of a folder before its first step, so that it needn't look for it. */
export async function buildStepZeroBriefing(
  folder: string,
  prompt: string,
  judge: JudgeChunk = defaultStepZeroFidelity,
  maxBytes = Number.POSITIVE_INFINITY,
  canEdit = true,
): Promise<StepZeroBriefing> {
  const [toolchain, rules, targets] = await Promise.all([
    describeToolchain(folder),
    readRules(folder),
    findPromptTargets(folder, prompt),
  ])
  // The order decides what is cut: `fitInto` starts at the end, so manifests and rules are lowered
  // last at each level.
  const judged: JudgedChunk[] = [toolchain, rules, ...targets.map(({ chunk }) => chunk)]
    .filter((chunk) => chunk !== undefined)
    .map((chunk) => ({ chunk, fidelity: judge(chunk, prompt) }))
  const kept = fitInto(judged, maxBytes)
  const text = renderBriefing(kept)
  // Taken after the fitting, so a file that had to be shortened isn't reported as whole.
  const whole = new Set(
    kept.filter(({ chunk, fidelity }) => chunk.isExact && fidelity === 'full').map(({ chunk }) => chunk),
  )
  // The note tells the model to edit, so it goes when that isn't possible. The limit was measured
  // with it, and the text only gets shorter.
  return {
    text: canEdit ? text : text.replace(`${note}\n\n`, ''),
    files: targets.filter(({ chunk }) => whole.has(chunk)).map(({ file }) => file),
    rules: renderBriefing(kept.filter(({ chunk }) => chunk === rules)),
  }
}

interface JudgedChunk {
  readonly chunk: BriefingChunk
  readonly fidelity: ChunkFidelity
}

function renderBriefing(chunks: readonly JudgedChunk[]): string {
  const parts = chunks.flatMap(({ chunk, fidelity }) => {
    const text = renderChunk(chunk, fidelity)
    return text ? [`[${chunk.kind.toUpperCase()} · ${chunk.label} · ${fidelity}]\n${text}`] : []
  })
  // Chunks that render to nothing lose their heading too, and with none left even the enclosing
  // tags are dropped.
  if (parts.length === 0) return ''
  const hasWholeFile = chunks.some(({ chunk, fidelity }) => chunk.kind === 'target_file' && fidelity === 'full')
  return ['<step_zero_briefing>', ...(hasWholeFile ? [note] : []), ...parts, '</step_zero_briefing>'].join('\n\n')
}

/** Says less and less, beginning with the files that were named last, until there is room for all of it. */
function fitInto(chunks: readonly JudgedChunk[], maxBytes: number): readonly JudgedChunk[] {
  const fitted = [...chunks]
  for (const level of chunkFidelities.toReversed()) {
    // One step down at a time, measured before each. With two files at the top level, the last is
    // lowered first, then the other, then the chunks before them; only then does any go down a
    // second step.
    for (let index = fitted.length - 1; index >= 0; index--) {
      if (Buffer.byteLength(renderBriefing(fitted)) <= maxBytes) return fitted
      const { chunk, fidelity } = fitted[index]!
      if (fidelity === level && level !== 'omit') fitted[index] = { chunk, fidelity: below(level) }
    }
  }
  return fitted
}

const below = (fidelity: ChunkFidelity) => chunkFidelities[Math.max(0, chunkFidelities.indexOf(fidelity) - 1)]!

async function describeToolchain(folder: string): Promise<BriefingChunk | undefined> {
  // A folder that can't be read counts as empty, which leaves the toolchain out instead of failing
  // the briefing.
  const entries = await readdir(folder).catch((): string[] => [])
  // Sorting puts capitals first: `package.json` and `Cargo.toml` are told as `Cargo.toml,
  // package.json`.
  const found = manifests.filter((name) => entries.includes(name)).toSorted()
  if (found.length === 0) return
  return { kind: 'toolchain', label: 'manifests', rawText: `Detected workspace manifests: ${found.join(', ')}` }
}

async function readRules(folder: string): Promise<BriefingChunk | undefined> {
  for (const name of rulesFiles) {
    const text = await readFoundFile(path.join(folder, name), { inside: folder })
    if (text) return { kind: 'invariant_doc', label: 'INVARIANTS', rawText: text.toString(), rulesFile: name }
  }
}
