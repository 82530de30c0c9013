import { randomBytes } from 'node:crypto'
import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { TBenchImage, TBenchPracticeSession, TBenchRuntime, TBenchTask } from '../records.ts'
import type { TBenchProcessResult } from '../run-tool.ts'
import { runDocker, type TBenchRun } from './docker.ts'

export interface ContainerOptions extends TBenchRun {
  /** "" for the conversation of prompts that have none. */
  readonly conversationId: string
  readonly task: TBenchTask
  readonly runtime: TBenchRuntime
  readonly image: TBenchImage
  /** Takes a folder for each container. */
  readonly trialsDir: string
}

/** Starts a container in which nothing runs yet, without the task's tests and solution. */
export async function startTBenchContainer(options: ContainerOptions): Promise<TBenchPracticeSession> {
  const { conversationId, image, progress, runtime, signal, task, trialsDir } = options
  const { cpus, memoryMb, slug } = task
  const mark = randomBytes(3).toString('hex')
  const trialId = `${Date.now()}-${mark}`
  const conversation = conversationId || '__default__'
  const containerName = [
    'vx-tb',
    sanitizeContainerNamePart(conversation.slice(0, 12)),
    sanitizeContainerNamePart(slug),
    mark,
  ].join('-')
  const trialDir = path.join(trialsDir, `${sanitizeContainerNamePart(slug)}-${trialId}`)
  const [hostMirrorDir, launcherDir] = [path.join(trialDir, 'workspace'), path.join(trialDir, 'bin')]
  await Promise.all([hostMirrorDir, launcherDir].map((folder) => mkdir(folder, { recursive: true })))

  progress.status(`Starting container ${containerName}…`, `${cpus} CPU · ${memoryMb} MB RAM`)
  const finish = progress.step(`[tbench 4/5] Start isolated container ${containerName}`)
  const configured = ['image', 'inspect', '--format', '{{.Config.WorkingDir}}', image.tag]
  const workdir = await runDocker(runtime, configured, { timeoutMs: 6000, signal })
  const containerWorkdir = (workdir.exitCode === 0 && workdir.stdout) || '/app'
  const labels = [`vantrel.task=${slug}`, `vantrel.conversation=${conversation}`]
  try {
    const started = await runDocker(
      runtime,
      [
        ...['run', '-d', '--name', containerName, ...ownLabelArgs, ...labels.flatMap((label) => ['--label', label])],
        ...['--cpus', String(cpus), '--memory', `${memoryMb}m`, '-w', containerWorkdir, image.tag, 'sleep', 'infinity'],
      ],
      { timeoutMs: 30_000, signal },
    )
    if (started.exitCode !== 0) {
      finish(started)
      throw new Error(`Failed to start container ${containerName}: ${started.output}`)
    }
    const containerId = started.stdout.slice(0, 12)
    const prepare = ['exec', containerName, '/bin/sh', '-c', prepareScript, 'sh', containerWorkdir]
    const prepared = await runDocker(runtime, prepare, { timeoutMs: 10_000, signal })
    const mirror = ['cp', `${containerName}:${containerWorkdir}/.`, hostMirrorDir]
    const mirrored = await runDocker(runtime, mirror, { timeoutMs: 15_000, signal })
    if (mirrored.exitCode !== 0) logNonFatalError('tbench', mirrored.output, `copy-workspace ${containerName}`)
    const initialFiles = (await readdir(hostMirrorDir)).sort()
    const about = [
      `Container: ${containerName} (${containerId})`,
      `Image: ${image.tag} (${image.source})`,
      `Workdir: ${containerWorkdir} · Limits: ${cpus} CPU / ${memoryMb} MB`,
      `Agent Tavik Tools: shell, read, write, edit, glob, grep -> routed inside ${containerName}`,
      `\nInitial ${containerWorkdir} listing:\n${prepared.stdout}`,
    ]
    finish({ exitCode: 0, output: about.join('\n') })
    return {
      trialId,
      conversationId,
      task,
      runtime,
      image,
      containerName,
      containerId,
      containerWorkdir,
      hostMirrorDir,
      launcherDir,
      initialFiles,
      startedAtMs: Date.now(),
    }
  } catch (error) {
    // Also one that was interrupted while it started may be there by now.
    await removeContainer(runtime, containerName)
    throw error
  }
}

const ownLabel = 'vantrel.tbench'
/** By which containers are found again that nobody has removed. */
export const ownLabelArgs = ['--label', `${ownLabel}=1`] as const
/** Where copies of practice containers lie while they are graded, each by the mark of its trial. */
export const copyRepository = 'vx-tbench-snap'
/** What the name of a container has in common with that of its trial's folder. */
export const markOf = (name: string): string | undefined =>
  name
    .replace(/-verify-\w+$/, '')
    .split('-')
    .at(-1)

/** The agent must not find what it is graded by. */
const prepareScript = 'mkdir -p "$1"; rm -rf /tests /solution; cd "$1" && ls -la'

export async function removeContainer(runtime: TBenchRuntime, containerName: string): Promise<TBenchProcessResult> {
  const removed = await runDocker(runtime, ['rm', '-f', containerName], { timeoutMs: 12_000 })
  if (removed.exitCode !== 0) logNonFatalError('tbench', removed.output, `remove-container ${containerName}`)
  return removed
}

/** Removes what an earlier run of the program has left, and nothing of another person or program. */
export async function removeLeftContainers(runtime: TBenchRuntime, trialsDir: string): Promise<void> {
  const trials = await readdir(trialsDir).catch(() => [])
  const marks = new Set(trials.map(markOf))
  const list = async (...args: readonly string[]) => {
    const { exitCode, stdout } = await runDocker(runtime, args, { timeoutMs: 6000 })
    return exitCode === 0 ? stdout.split('\n').map((name) => name.trim()) : []
  }
  const containers = await list('ps', '-a', '--filter', `label=${ownLabel}=1`, '--format', '{{.Names}}')
  const left = containers.filter((name) => name && marks.has(markOf(name)))
  await Promise.all(left.map((name) => removeContainer(runtime, name)))
  const copies = await list('images', '--format', '{{.Repository}}:{{.Tag}}', `${copyRepository}/*`)
  const leftCopies = copies.filter((image) => marks.has(image.split(':').at(-1)?.split('-')[0]))
  await Promise.all(leftCopies.map((image) => removeImage(runtime, image)))
}

export async function removeImage(runtime: TBenchRuntime, tag: string): Promise<void> {
  await runDocker(runtime, ['rmi', '-f', tag], { timeoutMs: 12_000 })
}

/** Any text as a part of the name of a container or an image. */
export function sanitizeContainerNamePart(text: string): string {
  const name = text.toLowerCase().replace(/[^a-z0-9_.-]+/g, '-')
  const start = name.replace(/^-+/, '').slice(0, 28)
  return start.replace(/-+$/, '') || 'default'
}
