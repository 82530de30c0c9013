/*
 * Finds or makes the image in which a task runs, and tells where it came from. The sources are
 * tried from cheap to dear: an image that is here, another version of the named one, a pull, and
 * at last a build. The tag of a built image carries a hash of its recipe folder, so a changed
 * recipe leads to a new tag and a new build instead of the old image. The verifier uses the hash
 * and the lookup for its own image too.
 */
import { createHash, type Hash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import type { TBenchImage, TBenchRuntime, TBenchTask } from '../records.ts'
import { linesAsStatus, runDocker, type TBenchRun } from './docker.ts'
import { sanitizeContainerNamePart } from './practice-container.ts'

/**
 * With rebuild, both the cache and the pull are skipped, so the task needs a Dockerfile. With pull
 * alone, an image that is here under the exact tag is still taken.
 */
export interface ImageOptions extends TBenchRun {
  /** Builds it anew. */
  readonly rebuild?: boolean
  /** Doesn't take another version of the task's image instead. */
  readonly pull?: boolean
}

/** An image of the task's environment: one that is here, else the published one, else one that is built now. */
export async function ensureTBenchImage(
  task: TBenchTask,
  runtime: TBenchRuntime,
  options: ImageOptions,
): Promise<TBenchImage> {
  const { dockerImage, hasEnvironmentDockerfile, slug, taskDir } = task
  const recipe = path.join(taskDir, 'environment')
  // Without a Dockerfile nothing is built, so the fixed word only fills the place of the hash in
  // the tag.
  const version = hasEnvironmentDockerfile ? await hashTaskTree(recipe) : 'prebuilt'
  const local = `vx-tbench/${sanitizeContainerNamePart(slug)}:${version}`
  if (!options.rebuild) {
    // The image that the task names goes before the one built here. Its tag may be null and is
    // then passed over.
    const cached = await findCached([dockerImage, local], runtime, options)
    if (cached) return cached
    // Null means that a build is still possible; without a Dockerfile a failed pull throws in
    // there.
    const published = dockerImage && (await getPublished(task, dockerImage, runtime, options))
    if (published) return published
  }
  // Reached when the task names no image, or when rebuild has skipped the one it names.
  if (!hasEnvironmentDockerfile) {
    throw new Error(`Task ${slug} has neither a local environment/Dockerfile nor a pullable docker_image.`)
  }

  const { progress, signal } = options
  progress.status(`Building task container ${local}…`, `${task.suiteLabel} · ${task.category}`)
  const finish = progress.step(`[tbench 3/5] docker build -t ${local} environment/`)
  const built = await runDocker(runtime, ['build', '-t', local, recipe], {
    timeoutMs: task.buildTimeoutSec * 1000,
    signal,
    onLine: linesAsStatus(options, `Building ${slug} container…`),
  })
  // The step is closed before a failure is thrown, so it shows the end of the build's output
  // either way.
  finish({ ...built, output: built.output.slice(-2500) })
  if (built.exitCode === 0) return { tag: local, source: 'built' }
  const reason = `(exit ${built.exitCode}):\n${built.output.slice(-900)}`
  throw new Error(`Container image build failed for ${slug} ${reason}`)
}

async function findCached(
  tags: readonly (string | null)[],
  runtime: TBenchRuntime,
  { progress, signal }: TBenchRun,
): Promise<TBenchImage | null> {
  for (const tag of tags) {
    const digest = tag && (await inspectDockerImage(runtime, tag, signal))
    if (!digest) continue
    const finish = progress.step(`[tbench 3/5] Inspect cached image ${tag}`)
    finish({ exitCode: 0, output: `Using warm cached image ${tag}\nDigest: ${digest}` })
    return { tag, source: 'cached' }
  }
  return null
}

/** Null when the image can't be fetched, but can be built. */
async function getPublished(
  { buildTimeoutSec, hasEnvironmentDockerfile, suiteLabel }: TBenchTask,
  image: string,
  runtime: TBenchRuntime,
  options: ImageOptions,
): Promise<TBenchImage | null> {
  const { progress, signal } = options
  // Any tag of the same repository will do here, which spares a long download.
  const other = options.pull ? undefined : await findOtherVersion(runtime, image, signal)
  if (other) {
    const finish = progress.step(`[tbench 3/5] Cached image ${other}`)
    finish({ exitCode: 0, output: `Using warm cached Terminal-Bench image ${other} (requested ${image})` })
    return { tag: other, source: 'cached' }
  }
  progress.status(`Pulling task image ${image}…`, suiteLabel)
  const finish = progress.step(`[tbench 3/5] docker pull ${image}`)
  const pulled = await runDocker(runtime, ['pull', image], {
    timeoutMs: buildTimeoutSec * 1000,
    signal,
    onLine: linesAsStatus(options, `Pulling ${image}…`),
  })
  finish({ ...pulled, output: pulled.output.slice(-2000) || `Pulled ${image}` })
  if (pulled.exitCode === 0) return { tag: image, source: 'pulled' }
  if (hasEnvironmentDockerfile) return null
  throw new Error(`Failed to pull image ${image}: ${pulled.output.slice(-600)}`)
}

/**
 * For example, gone/task:1 gives gone/task, and host:5000/a/task@sha256:12 gives host:5000/a/task.
 * The digest goes first, since it holds a colon of its own.
 */
async function findOtherVersion(runtime: TBenchRuntime, image: string, signal?: AbortSignal) {
  // A colon before the last slash belongs to the address of a registry.
  const repository = image.replace(/@.*$/, '').replace(/:[^:/]*$/, '')
  const listed = ['images', '--format', '{{.Repository}}:{{.Tag}}', repository]
  const { exitCode, stdout } = await runDocker(runtime, listed, { timeoutMs: 6000, signal })
  const tags = exitCode === 0 ? stdout.split('\n').map((line) => line.trim()) : []
  return tags.find((tag) => tag && !tag.endsWith(':<none>'))
}

/** What the service knows of an image, or null when it isn't there. */
export async function inspectDockerImage(runtime: TBenchRuntime, tag: string, signal?: AbortSignal) {
  // Any exit code but 0 gives null, so the callers go on to pull or build.
  const question = ['image', 'inspect', '--format', '{{.Id}} ({{.Architecture}})', tag]
  const { exitCode, stdout } = await runDocker(runtime, question, { timeoutMs: 8000, signal })
  return exitCode === 0 ? stdout : null
}

/** Changes with any name or content in the folder. */
export async function hashTaskTree(folder: string): Promise<string> {
  const hash = createHash('sha256')
  await addFolder(hash, folder, '')
  // Twelve hex digits keep the tag short.
  return hash.digest('hex').slice(0, 12)
}

/**
 * Names are taken relative to the root, so the same tree gives the same hash wherever it lies.
 * What is neither a folder nor a file, such as a link, counts by its name alone.
 */
async function addFolder(hash: Hash, root: string, inside: string): Promise<void> {
  const entries = await readdir(path.join(root, inside), { withFileTypes: true })
  // The order in which a folder is read may differ between machines, and the hash depends on
  // order.
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
    const name = path.join(inside, entry.name)
    hash.update(name)
    if (entry.isDirectory()) await addFolder(hash, root, name)
    else if (entry.isFile()) hash.update(await readFile(path.join(root, name)))
  }
}
