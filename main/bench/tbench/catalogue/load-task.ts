/*
 * Turns a task's folder into a record with a value for each setting. Files and markers are read
 * side by side, canary lines are taken out of the instruction, and the parsed tables then fill the
 * fields. Settings that are absent or of the wrong kind fall back to defaults, and numbers are
 * held within limits, so a faulty setting doesn't cost the whole task.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { exists } from '../exists.ts'
import type { TBenchTask, TBenchTaskRoot } from '../records.ts'
import { parseTaskToml, type TomlTable } from './task-toml.ts'

/**
 * Stands in when a folder is loaded without a root, as when a person gives a path. The id then
 * begins with `custom/`.
 */
export const ownTasks = { suite: 'custom', suiteLabel: 'Custom TB' } as const

/** Reads a task's folder. Null when it isn't one that can be practised. */
export async function loadTBenchTask(
  folder: string,
  { suite, suiteLabel }: Omit<TBenchTaskRoot, 'dir'> = ownTasks,
): Promise<TBenchTask | null> {
  const taskDir = path.resolve(folder)
  const read = (name: string) => readFile(path.join(taskDir, name), 'utf8').catch(() => '')
  const has = (name: string) => exists(path.join(taskDir, name))
  // A missing `task.toml` must stay distinct from an empty one, hence null here and an empty text
  // in `read`. An empty file is a valid task that lives on defaults.
  const [settings, statement, hasEnvironmentDockerfile, hasVerifierDockerfile, hasVerifyScript] = await Promise.all([
    readFile(path.join(taskDir, 'task.toml'), 'utf8').catch(() => null),
    read('instruction.md'),
    has('environment/Dockerfile'),
    has('tests/Dockerfile'),
    has('tests/test.sh'),
  ])
  const instruction = withoutCanaries(statement)
  if (settings === null || !instruction) return null

  const tables = parseTaskToml(settings)
  // The names on the left must keep the order of `tableNames`, since they are matched by position.
  const [root, task, metadata, environment, agent, verifier] = tableNames.map((name) => tables.get(name) ?? noTable)
  const slug = path.basename(taskDir)
  const tags = textsOf(metadata, 'tags')
  const image = trimmedTextOf(environment?.get('docker_image'))
  // The wish alone isn't enough: the mode becomes `separate` only if `tests/Dockerfile` exists
  // too.
  const wantsOwnVerifier = trimmedTextOf(verifier?.get('environment_mode'))?.toLowerCase() === 'separate'
  return {
    id: `${suite}/${slug}`,
    slug,
    suite,
    suiteLabel,
    taskDir,
    instruction,
    hasEnvironmentDockerfile,
    hasVerifyScript,
    name: trimmedTextOf(task?.get('name')) ?? `terminal-bench/${slug}`,
    version: trimmedTextOf(task?.get('version')) ?? trimmedTextOf(root?.get('schema_version')) ?? '1.0',
    description: trimmedTextOf(task?.get('description')) ?? '',
    category: trimmedTextOf(metadata?.get('category')) ?? 'general',
    subcategory: trimmedTextOf(metadata?.get('subcategory')) ?? '',
    difficulty: trimmedTextOf(metadata?.get('difficulty')) ?? (suite === 'tb4' ? 'tb4.1' : 'medium'),
    tags: tags.length > 0 ? tags : textsOf(task, 'keywords'),
    artifacts: textsOf(root, 'artifacts'),
    dockerImage: image && imageReference.test(image) ? image : null,
    verifierMode: wantsOwnVerifier && hasVerifierDockerfile ? 'separate' : 'same',
    cpus: wholeOf(environment, 'cpus', 2, 1, 8),
    memoryMb: wholeOf(environment, 'memory_mb', 4096, 512, 16_384),
    buildTimeoutSec: wholeOf(environment, 'build_timeout_sec', 600, 60),
    agentTimeoutSec: wholeOf(agent, 'timeout_sec', 900, 60),
    verifierTimeoutSec: wholeOf(verifier, 'timeout_sec', 600, 60),
  }
}

const tableNames = ['root', 'task', 'metadata', 'environment', 'agent', 'verifier']
const noTable: TomlTable = new Map()

/** The name comes from outside and stands among the arguments of `docker`, where it must not be an option. */
const imageReference = /^[a-z0-9][\w.:/@-]*$/i

/** Lines by which the benchmark finds out whether a model was trained on it. */
const canary = /^\s*(?:#|<!--).*(?:BENCHMARK DATA SHOULD NEVER APPEAR|harbor-canary|terminal-bench-canary)/i

const withoutCanaries = (text: string) =>
  text
    .split('\n')
    .filter((line) => !canary.test(line))
    .join('\n')
    .trim()

function textsOf(table: TomlTable | undefined, key: string): readonly string[] {
  // Lists are the only values that are objects; a text, number or switch under this key counts as
  // no list.
  const value = table?.get(key)
  return typeof value === 'object' ? value : []
}

function wholeOf(table: TomlTable | undefined, key: string, usual: number, least: number, most = Infinity): number {
  const value = table?.get(key)
  // Zero and negative numbers give the usual value, while small positive ones are raised: for
  // `cpus`, 0 becomes 2, but 0.3 rounds to 0 and is lifted to 1. Rounding comes before the limits,
  // so the result never falls below `least`.
  return Math.min(most, Math.max(least, Math.round(typeof value === 'number' && value > 0 ? value : usual)))
}
