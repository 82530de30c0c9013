import type { DelegateTask } from './manager.ts'
import type { DelegateRun } from './runs.ts'

/** How a run goes on with another task. It stays in its folder, unless whoever keeps it in a copy has made a new one. */
export const folderFor = ({ record }: DelegateRun, { cwd, environment }: DelegateTask): string =>
  (environment && cwd?.trim()) || record.directory

/** Whoever goes on with a run may narrow what it may do, and never widen it; but for those who set all its limits anew. */
export const withinLimits = <Task extends DelegateTask>(task: Task, earlier: DelegateTask): Task =>
  task.environment
    ? task
    : {
        ...task,
        environment: earlier.environment,
        systemPromptAppend: task.systemPromptAppend ?? earlier.systemPromptAppend,
        additionalDirectories: task.additionalDirectories ?? earlier.additionalDirectories,
        autoApproveConfinedWorktree: task.autoApproveConfinedWorktree || earlier.autoApproveConfinedWorktree,
        readOnlyConfinement: task.readOnlyConfinement || earlier.readOnlyConfinement,
      }
