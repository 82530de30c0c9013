/*
 * Compares the claims of a reply with receipts, the last check and what git has reported, and
 * words a single correction. Each helper gives an empty string when it has no objection, so the
 * first that has one wins. Nothing here asks git or changes state: the caller gathers the facts
 * beforehand.
 */
import path from 'node:path'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { claimsEdit } from './claimed-edit.ts'
import type { Claims } from './claims.ts'
import type { LocalWork } from './local-work.ts'

/** What is known of a turn's work, to hold its last words against. */
export interface KnownWork extends Pick<HarnessSessionState, 'receipts' | 'lastCheck' | 'editEpoch'> {
  readonly claims: Claims
  /** What git has only here; undefined where it can't be asked. */
  readonly local?: LocalWork
  /** The folder goes when the session ends. */
  readonly cloudSandbox?: boolean
}

const staysLocal =
  /\b(?:not (?:yet )?(?:pushed|on github)|unpushed|local only|local-only|local to (?:the|this)|only (?:here|local|in (?:the|this))|push failed|failed to push|unable to push)|n't (?:been )?push/

const title = '[Receipt Grounding Check (FaithCheck)]'

/** What the agent is told when it claims more than is so. It is never told to commit or push: that is the person's to say. */
export function checkReceiptGrounding(reply: string, work: KnownWork): string | undefined {
  // The patterns and file names are compared in lower case with straight apostrophes, so "wasn’t
  // pushed" must become "wasn't pushed" to match.
  const said = reply.toLowerCase().replaceAll('’', "'")
  const { claims } = work
  const correction =
    (claims.testsPass && wrongAboutTests(work)) ||
    (claims.pushed && wrongAboutGit('push', work)) ||
    (claims.committed && wrongAboutGit('commit', work)) ||
    (work.cloudSandbox && !staysLocal.test(said) && lostInSandbox(work)) ||
    wrongAboutFile(said, work.receipts.failedEditPath)
  return correction ? `${title} ${correction}` : undefined
}

function wrongAboutTests({ editEpoch, lastCheck }: KnownWork): string {
  // A missing check counts as epoch 0, so a single edit without one (1 > 0) ends here, and a check
  // that passed at epoch 1 is stale at epoch 2. This comes before the outcome, which says nothing
  // about later edits.
  if (editEpoch > (lastCheck?.editEpoch ?? 0)) {
    return 'Your reply states that tests pass, but you edited file(s) AFTER your last shell verification command. Re-run the test suite now against the current files on disk before reporting that tests pass.'
  }
  if (!lastCheck) {
    return 'Your reply states that tests/checks pass, but no shell test/verification command was executed. Either run the test command now to verify, or state plainly that tests were not run.'
  }
  // An `unknown` outcome is let through; only a certain failure contradicts the claim.
  if (lastCheck.outcome !== 'failed') return ''
  return 'Your reply states that tests/checks pass, but the last test command exited with an error. Run the test suite to verify the actual current status, fix any failure, and report only verified tool results.'
}

function wrongAboutGit(action: 'push' | 'commit', { local, receipts }: KnownWork): string {
  const [done, last] = action === 'push' ? ['pushed', receipts.gitPush] : ['committed', receipts.gitCommit]
  // The receipt of a failure counts only where git couldn't be asked, since a later state of the
  // repository outweighs it. A passed push silences unpushed commits, but uncommitted files speak
  // against both claims.
  const facts = [
    !local && last === 'failed' && `the last \`git ${action}\` failed`,
    action === 'push' && last !== 'passed' && local?.commits.length && `no remote has ${named(local.commits)}`,
    local?.files.length && `your changes of ${named(local.files)} are not committed`,
  ].filter(Boolean)
  if (facts.length === 0) return ''
  return `Your reply states that you ${done} your work, but ${facts.join(', and ')}. Tell the user plainly what is committed and what is pushed. Change nothing in the repository for it.`
}

function lostInSandbox({ local, receipts }: KnownWork): string {
  // Without `local` nothing is known to be lost, so nothing is said.
  if (receipts.gitCommit !== 'passed' || receipts.gitPush === 'passed' || !local?.commits.length) return ''
  return `You committed inside an ephemeral Cloud Sandbox, and no remote has ${named(local.commits)}. Tell the user so, and ask whether to push it.`
}

function wrongAboutFile(said: string, failedEditPath: string): string {
  const name = path.basename(failedEditPath)
  // Without a failed edit the path is empty, and so is its name.
  if (!name || !claimsEdit(said, name.toLowerCase())) return ''
  return `Your reply claims ${name} was updated/created, but the last Edit/Write to that file FAILED and no subsequent edit succeeded. Re-inspect and apply the edit cleanly (or report the failure honestly) before concluding.`
}

const mostNamed = 5

/**
 * Six commits give five names and "others".
 */
function named(things: readonly string[]): string {
  const shown = things.slice(0, mostNamed).map((thing) => `\`${thing}\``)
  return [...shown, ...(things.length > mostNamed ? ['others'] : [])].join(', ')
}
