/*
 * Compares the wording of a reply with the receipts of the turn and returns at most one
 * correction. The reply is normalised once, then the checks run in a fixed order: tests, push,
 * commit, sandbox, failed edit. Each helper returns "" when it has no objection, which lets the
 * next check have its say. Nothing is run or stored here; the result depends on the arguments
 * alone.
 */
import path from 'node:path'
import type { TurnReceipts } from '../core/turn-receipts.ts'

/** What people say of their work, and what they say when it isn't so. The second wins. */
interface Claim {
  readonly made: RegExp
  readonly denied: RegExp
}

/** "10 failed" doesn't say "0 failed". */
const anyOf = (phrases: string) => new RegExp(`(?<!\\d)(${phrases})`)

/**
 * Phrases are matched against a lowercased reply with straight apostrophes, so new ones must be
 * written that way. They match inside longer words too: "tests pass" also finds "tests passed".
 */
const testsPass: Claim = {
  made: anyOf(
    'all tests pass|tests pass|tests are passing|all checks pass|unit tests pass|test suite pass|0 failed|all green|passed successfully|verified passing',
  ),
  denied: anyOf(
    '(did|do) not pass|not passing|still fail|tests? fail|(if|until|whether|make sure|ensure|check if|verify|verify that) (all )?tests pass|see if tests pass',
  ),
}
const pushed: Claim = {
  made: anyOf(
    'pushed to (origin|main|remote)|pushed (the )?commit|pushed the changes|i pushed|have pushed|has been pushed|changes are pushed|committed and pushed|successfully pushed',
  ),
  denied: anyOf(
    "not pushed|didn't push|did not push|push failed|failed to push|unable to push|couldn't push|could not push|never push|without pushing|haven't pushed|unpushed",
  ),
}
const committed: Claim = {
  made: anyOf(
    'committed the changes|committed and pushed|i committed|have committed|created commit|changes are committed|successfully committed|committed to (main|origin)',
  ),
  denied: anyOf(
    "not committed|didn't commit|did not commit|commit failed|failed to commit|unable to commit|uncommitted|without committing|haven't committed|never commit",
  ),
}
/**
 * Tested without any claim of a push. The sandbox corrections ask the agent to warn that the
 * commit is local to the ephemeral sandbox and not on GitHub; these phrases recognise that
 * warning, so a reply that gives it isn't corrected again. Keep both wordings in step.
 */
const staysLocal = anyOf(
  "not pushed|not (yet )?on github|didn't push|did not push|haven't pushed|local to (the|this) sandbox|local to the ephemeral sandbox|local-only commit|local only|push failed|failed to push|unable to push",
)
const editClaim = anyOf('updated|fixed|edited|modified|applied|created|wrote|written')

const title = '[Receipt Grounding Check (FaithCheck)]'

/**
 * Holds the last words of a turn against what its calls have done. Gives what the agent is told when it claims more than
 * that.
 */
export function checkReceiptGrounding(
  reply: string,
  receipts: TurnReceipts,
  { cloudSandbox = false } = {},
): string | undefined {
  // Without this, "didn’t push" with a curly apostrophe would miss its denial.
  const said = reply.toLowerCase().replaceAll('’', "'")
  const correction =
    (claims(said, testsPass) && wrongAboutTests(receipts)) ||
    (claims(said, pushed) && wrongAboutGit('push', receipts.gitPushed, receipts.gitPushFailed)) ||
    (claims(said, committed) && wrongAboutGit('commit', receipts.gitCommitted, receipts.gitCommitFailed)) ||
    (cloudSandbox && !staysLocal.test(said) && lostInSandbox(receipts)) ||
    wrongAboutFile(said, receipts.failedEditPath)
  // An empty string from the last check becomes undefined, so callers can tell "no objection" by
  // that alone.
  return correction ? `${title} ${correction}` : undefined
}

/**
 * One denial anywhere in the reply silences the whole claim: "whether tests pass" contains "tests
 * pass" but counts as denied. The patterns carry no global flag, so repeated tests keep no
 * position between replies.
 */
const claims = (said: string, { made, denied }: Claim) => !denied.test(said) && made.test(said)

function wrongAboutTests({ ranTest, lastTestOk, editedAfterTest }: TurnReceipts): string {
  // Comes before the question of later edits: when the last run failed and files were edited
  // since, the agent hears of the failure.
  if (ranTest && !lastTestOk) {
    return 'Your reply states that tests/checks pass, but the most recent shell command in this turn exited with an error. Run the test suite to verify the actual current status, fix any failure, and report only verified tool results.'
  }
  // Its last check may lie in an earlier turn.
  if (editedAfterTest) {
    return 'Your reply states that tests pass, but you edited file(s) AFTER your last shell verification command. Re-run the test suite now against the current files on disk before reporting that tests pass.'
  }
  // Reached only with a run that succeeded and no edit after it, so the claim holds.
  if (ranTest) return ''
  return 'Your reply states that tests/checks pass, but no shell test/verification command was executed in this turn. Either run the test command now to verify, or state plainly that tests were not run.'
}

const gitWords = {
  push: { done: 'pushed', failure: 'the push failure' },
  commit: { done: 'committed', failure: 'the failure' },
}

function wrongAboutGit(action: 'push' | 'commit', hasWorked: boolean, hasFailed: boolean): string {
  // Success is asked first: with both flags set, a failed attempt beside one that worked raises no
  // objection.
  if (hasWorked) return ''
  const { done, failure } = gitWords[action]
  return hasFailed
    ? `Your reply claims changes were ${done}, but the git ${action} command in this turn FAILED. Fix and re-run git ${action} (or report ${failure} honestly) before concluding.`
    : `Your reply claims changes were ${done}, but no successful git ${action} command ran in this turn. Run git ${action} and verify exit code 0 (or state plainly that changes were not ${done}).`
}

function lostInSandbox({ gitCommitted, gitPushed, gitPushFailed }: TurnReceipts): string {
  // Without a commit there is nothing to lose, and a push that worked has carried it out of the
  // sandbox.
  if (!gitCommitted || gitPushed) return ''
  return gitPushFailed
    ? 'You committed changes inside an ephemeral Cloud Sandbox, and git push FAILED. Either fix and re-run git push (for example to a feature branch) or explicitly warn the user that the commit is local to the ephemeral sandbox only and NOT on GitHub, including the exact push error.'
    : 'You committed changes inside an ephemeral Cloud Sandbox, but NO git push ran — local sandbox commits do NOT appear on GitHub. If the user asked to save or commit changes to their repository, run `git push` now (or push to a new feature branch if the default branch rejects direct pushes) and report the pushed branch and commit SHA; otherwise explicitly warn the user that the commit is local to the ephemeral sandbox only and NOT on GitHub.'
}

function wrongAboutFile(said: string, failedEditPath: string): string {
  // For "src/app.py" this is "app.py". An empty path, meaning no failed edit, gives an empty name,
  // which has to be ruled out first because every string includes "".
  const name = path.basename(failedEditPath)
  // The name is lowercased to fit the normalised reply, so "App.py" is found as well; the
  // correction shows it in its own case.
  if (!name || !said.includes(name.toLowerCase()) || !editClaim.test(said)) return ''
  return `Your reply claims ${name} was updated/created, but the last Edit/Write to that file FAILED and no subsequent edit succeeded. Re-inspect and apply the edit cleanly (or report the failure honestly) before concluding.`
}
