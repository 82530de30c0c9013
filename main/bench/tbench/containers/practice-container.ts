import { randomBytes } from 'node:crypto'
import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { TBenchImage, TBenchPracticeSession, TBenchRuntime, TBenchTask } from '../records.ts'
import type { ToolEnd } from '../run-tool.ts'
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
  const containerName = ['vx-tb', containerNamePart(conversation.slice(0, 12)), containerNamePart(slug), mark].join('-')
  const trialDir = path.join(trialsDir, `${containerNamePart(slug)}-${trialId}`)
  const [hostMirrorDir, launcherDir] = [path.join(trialDir, 'workspace'), path.join(trialDir, 'bin')]
  await Promise.all([hostMirrorDir, launcherDir].map((folder) => mkdir(folder, { recursive: true })))

  progress.status(`Starting container ${containerName}…`, `${cpus} CPU · ${memoryMb} MB RAM`)
  const finish = progress.step(`[tbench 4/5] Start isolated container ${containerName}`)
  const configured = ['image', 'inspect', '--format', '{{.Config.WorkingDir}}', image.tag]
  const workdir = await runDocker(runtime, configured, { timeoutMs: 6000, signal })
  const containerWorkdir = (workdir.exitCode === 0 && workdir.stdout) || '/app'
  const labels = [`${ownLabel}=1`, `vantrel.task=${slug}`, `vantrel.conversation=${conversation}`]
  try {
    const started = await runDocker(
      runtime,
      [
        ...['run', '-d', '--name', containerName, ...labels.flatMap((label) => ['--label', label])],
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

/** The agent must not find what it is graded by. */
const prepareScript = 'mkdir -p "$1"; rm -rf /tests /solution; cd "$1" && ls -la'

export async function removeContainer(runtime: TBenchRuntime, containerName: string): Promise<ToolEnd> {
  const removed = await runDocker(runtime, ['rm', '-f', containerName], { timeoutMs: 12_000 })
  if (removed.exitCode !== 0) logNonFatalError('tbench', removed.output, `remove-container ${containerName}`)
  return removed
}

/** Removes containers that an earlier run of the program has left, and none of another person's or program's. */
export async function removeLeftContainers(runtime: TBenchRuntime, trialsDir: string): Promise<void> {
  const trials = await readdir(trialsDir).catch(() => [])
  const marks = new Set(trials.map((name) => name.split('-').at(-1)))
  const listed = ['ps', '-a', '--filter', `label=${ownLabel}=1`, '--format', '{{.Names}}']
  const { exitCode, stdout } = await runDocker(runtime, listed, { timeoutMs: 6000 })
  const names = exitCode === 0 ? stdout.split('\n').map((name) => name.trim()) : []
  const left = names.filter((name) => name && marks.has(name.split('-').at(-1)))
  await Promise.all(left.map((name) => removeContainer(runtime, name)))
}

/** Any text as a part of the name of a container or an image. */
export function containerNamePart(text: string): string {
  const name = text.toLowerCase().replace(/[^a-z0-9_.-]+/g, '-')
  const start = name.replace(/^-+/, '').slice(0, 28)
  return start.replace(/-+$/, '') || 'default'
}
