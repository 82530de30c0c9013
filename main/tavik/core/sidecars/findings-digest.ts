/*
 * Checks a draft of findings against the files in a folder and renders what remains as a section
 * of text. Each named path is looked up inside the folder and hashed; a path without a hash leaves
 * the findings and is listed as dropped. The next edit must pass the same lookup. The tokens are
 * estimated from the finished section, after it was shortened.
 */
import { sha256File } from '../../../base/files/file-hash.ts'
import { estimateTokens } from '../../../harness/core/tokens.ts'
import { fileInside } from '../file-inside.ts'

/** What a small model says it has found out. */
export interface FindingsDraft {
  readonly verifiedFindings: readonly { readonly path: string; readonly note: string }[]
  /**
   * Handed on as they are: they are neither looked up nor shown in the section.
   */
  readonly discardedPaths: readonly string[]
  readonly nextConcreteEdit: { readonly path: string; readonly summary: string } | null
}

export interface FindingsDigest extends FindingsDraft {
  readonly immutableUserGoal: string
  readonly verifiedFindings: readonly { readonly path: string; readonly note: string; readonly sha256: string }[]
  /** There are no such files in the folder. */
  readonly droppedHallucinatedPaths: readonly string[]
  readonly formattedSection: string
  readonly estimatedTokens: number
}

/**
 * Lengths of strings, not tokens. The limit for notes also holds for the summary of the next edit.
 */
const longest = { goal: 1200, note: 240, section: 6000 }

/** Keeps of a draft what speaks of files that exist, and names their content. */
export async function buildGroundedFindingsDigest(work: {
  readonly cwd: string
  readonly immutableUserGoal: string
  readonly draft: FindingsDraft
}): Promise<FindingsDigest> {
  const { cwd, draft, immutableUserGoal } = work
  // Null means that no file was found in the folder. An error while hashing rejects the whole
  // digest.
  const hashOf = async (named: string) => {
    const file = await fileInside(cwd, named)
    return file ? await sha256File(file) : null
  }
  const findings = await Promise.all(
    draft.verifiedFindings.map(async ({ note, path }) => ({
      path,
      note: note.trim().slice(0, longest.note),
      sha256: await hashOf(path),
    })),
  )
  const edit = draft.nextConcreteEdit
  // The hash of the edited file serves only as proof that it exists and is not kept.
  const isGrounded = edit !== null && (await hashOf(edit.path)) !== null
  // The hash is taken out and put back so that its type is a string without null; the findings
  // keep the draft's order.
  const verifiedFindings = findings.flatMap(({ sha256, ...finding }) => (sha256 ? [{ ...finding, sha256 }] : []))
  const nextConcreteEdit = isGrounded ? edit : null
  const formattedSection = renderSection(immutableUserGoal, verifiedFindings, nextConcreteEdit)
  return {
    immutableUserGoal,
    verifiedFindings,
    nextConcreteEdit,
    formattedSection,
    discardedPaths: draft.discardedPaths,
    droppedHallucinatedPaths: [
      ...findings.filter(({ sha256 }) => !sha256).map(({ path }) => path),
      ...(edit && !isGrounded ? [edit.path] : []),
    ],
    estimatedTokens: estimateTokens(formattedSection),
  }
}

function renderSection(
  goal: string,
  findings: FindingsDigest['verifiedFindings'],
  edit: FindingsDraft['nextConcreteEdit'],
): string {
  const section = [
    `Pinned User Goal: ${goal.trim().slice(0, longest.goal)}`,
    'Verified Findings (MemTrace SHA-256 Grounded):',
    ...findings.map(({ note, path, sha256 }) => `- ${path} [${sha256.slice(0, 12)}]: ${note}`),
    ...(findings.length === 0 ? ['- (none)'] : []),
    ...(edit ? [`Next Concrete Edit: ${edit.path} — ${edit.summary.slice(0, longest.note)}`] : []),
  ].join('\n')
  // The number of findings has no limit, so the whole may still be too long. It is then cut to
  // 5984 characters, and the ending of 4 makes 5988, below the limit of 6000.
  return section.length <= longest.section ? section : `${section.slice(0, longest.section - 16)}\n...`
}
