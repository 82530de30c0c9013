/*
 * Saves, restores, lists and deletes snapshots of a working tree. Saving and restoring run within
 * `attempt`, which checks the id and turns thrown errors into an outcome with a code, and within
 * `withIndexCopy`, whose `git` they use for whatever reads or writes the index. Listing and
 * deleting work on refs alone.
 */
import type { GitCheckpoint, RestoredCheckpoint, SavedCheckpoint } from '#shared/ipc/calls/git.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { CheckpointError, runCheckpointGit, withIndexCopy } from './checkpoint-git.ts'
import { removeExtraFiles } from './extra-files.ts'
import { fillLargeFiles } from './large-files.ts'

/**
 * A checkpoint is a commit that holds all files of a working tree but the ignored ones, under a ref of its own. Branch,
 * HEAD and index never change.
 */
const namespace = 'refs/vantrel-checkpoints/'

/**
 * `Record` is a type parameter here and hides TypeScript's built-in type of that name.
 */
type Outcome<Record> = Record & { readonly ok: boolean; readonly error?: string }

export function saveGitCheckpoint(
  folder: string,
  id: string,
  message = `Vantrel checkpoint ${id.trim()}`,
): Promise<Outcome<SavedCheckpoint>> {
  return attempt(id, (checkpointId) =>
    withIndexCopy(folder, async ({ git, root }) => {
      const parentHeadSha = await commitOf(root, 'HEAD')
      if (!parentHeadSha) throw new CheckpointError(103, 'Repository has no root commit (HEAD is unborn).')
      // `-A` takes in new, changed and deleted files.
      await git(['add', '-A', '--', '.'], 'Failed to stage working tree into temporary index.')
      const treeSha = (await git(['write-tree'], 'Failed to write checkpoint git tree.')).trim()
      // On one line the whole message is the commit's subject, which the list shows:
      // "Before\r\nthe work" becomes "Before the work".
      const text = message.replace(/\r?\n/g, ' ')
      const commit = ['commit-tree', treeSha, '-p', parentHeadSha, '-m', text]
      const commitSha = (await git(commit, 'Failed to create checkpoint commit object.')).trim()
      const refName = namespace + checkpointId
      // Comes last, so a failure before it leaves an older checkpoint of the same id in place. On
      // success the ref moves to the new commit.
      await git(['update-ref', refName, commitSha], 'Failed to write checkpoint ref.')
      return { refName, commitSha, treeSha, parentHeadSha }
    }),
  )
}

export function restoreGitCheckpoint(folder: string, id: string): Promise<Outcome<RestoredCheckpoint>> {
  return attempt(id, (checkpointId) =>
    withIndexCopy(folder, async (tree) => {
      const { git, root } = tree
      const commitSha = await commitOf(root, namespace + checkpointId)
      if (!commitSha) throw new CheckpointError(1, `Checkpoint not found: ${checkpointId}`)
      const head = await commitOf(root, 'HEAD')
      if (!head) throw new CheckpointError(103, 'Repository has no root commit.')
      // `merge-base` fails when two commits have no common ancestor, as after switching to an
      // orphan branch. Checked before any file is written.
      if (!(await runCheckpointGit(root, ['merge-base', head, commitSha])).ok) {
        throw new CheckpointError(103, 'Checkpoint does not share root history with current HEAD.')
      }
      await git(['read-tree', '--reset', commitSha], 'Failed to read checkpoint tree.')
      // Names end with a NUL, so git doesn't quote unusual ones and a line break in a name does no
      // harm. The filter drops the empty piece after the last NUL.
      const files = (await git(['ls-files', '-z'], 'Failed to enumerate checkpoint files.')).split('\0').filter(Boolean)
      // Overwrites what differs on the disk, and creates what is gone.
      await git(['checkout-index', '-f', '-a'], 'Failed to materialize checkpoint files.')
      // Deleted last: when something fails before, nothing is lost. And now the same files are ignored as then.
      const removedExtraFiles = await removeExtraFiles(root, files)
      const missingContent = await fillLargeFiles(tree)
      return {
        commitSha,
        restoredFiles: files.length,
        removedExtraFiles,
        ...(missingContent.length > 0 && { missingContent }),
      }
    }),
  )
}

/** The newest first; none when the folder has no repository. */
export async function listGitCheckpoints(folder: string): Promise<readonly GitCheckpoint[]> {
  const fields = ['refname', 'objectname', 'creatordate:iso-strict', 'contents:subject'].map((name) => `%(${name})`)
  const list = ['for-each-ref', '--sort=-creatordate', `--format=${fields.join('\t')}`, namespace]
  const { ok, stdout } = await runCheckpointGit(folder, list)
  const lines = ok ? stdout.split('\n').filter(Boolean) : []
  return lines.map((line) => {
    // The subject is asked for last because it may hold tabs itself: what follows the third tab is
    // joined together again.
    const [refName = '', commitSha = '', createdAtIso = '', ...subject] = line.split('\t')
    return {
      checkpointId: refName.slice(namespace.length),
      refName,
      commitSha,
      createdAtIso,
      subject: subject.join('\t'),
    }
  })
}

/** False when there is none of this id. */
export async function deleteGitCheckpoint(folder: string, id: string): Promise<boolean> {
  // An invalid id throws here, while saving and restoring report it in their outcome.
  const refName = namespace + checkpointIdOf(id)
  const commit = await commitOf(folder, refName)
  // Given the commit it expects, git deletes the ref only if it still points there. A checkpoint
  // saved anew in between stays.
  return commit !== undefined && (await runCheckpointGit(folder, ['update-ref', '-d', refName, commit])).ok
}

/**
 * Undefined when the ref doesn't exist or doesn't lead to a commit, as with HEAD before the first
 * commit.
 */
async function commitOf(folder: string, ref: string): Promise<string | undefined> {
  const { ok, stdout } = await runCheckpointGit(folder, ['rev-parse', '--verify', '--quiet', `${ref}^{commit}`])
  return (ok && stdout.trim()) || undefined
}

/** The part of the ref behind the namespace. */
function checkpointIdOf(id: string): string {
  // Different ids can meet in one name: "a b" and "a/b" both become "a_b" and mean the same
  // checkpoint.
  const name = id.trim().replace(/[^A-Za-z0-9._-]/g, '_')
  if (name && !/^\.\.?$|\.lock$/.test(name)) return name
  throw new CheckpointError(1, `Invalid checkpoint identifier: ${JSON.stringify(id)}`)
}

/**
 * The outcome carries the id as given until it has been checked, and the cleaned one from then on.
 * Errors other than `CheckpointError` get code 1.
 */
async function attempt<Result>(id: string, work: (checkpointId: string) => Promise<Result>) {
  let checkpointId = id
  try {
    checkpointId = checkpointIdOf(id)
    return { ok: true, code: 0, checkpointId, ...(await work(checkpointId)) }
  } catch (error) {
    return { ok: false, code: error instanceof CheckpointError ? error.code : 1, checkpointId, error: messageOf(error) }
  }
}
