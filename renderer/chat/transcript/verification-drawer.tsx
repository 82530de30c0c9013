/*
 * Draws the receipt of a goal's verification from top to bottom: the status and iteration, the
 * checks of stage A, the verdict of stage B if there is one, and the list of failures if it isn't
 * empty. It only renders what the receipt says and holds no state. Passed and failed don't get
 * reconciled here: each stage shows its own result beside the overall status.
 */
import type { ComponentChildren } from 'preact'
import type {
  GoalStageBVerdict,
  GoalVerificationCheck,
  GoalVerificationReceipt,
} from '#shared/contracts/goal-verification.ts'

/** How it was found out that a goal has been reached, or not. */
export const VerificationDrawer = ({ receipt }: { receipt: GoalVerificationReceipt }) => {
  const { failureChecklist, goalId, iteration, maxIterations, stageA, stageB, status } = receipt
  return (
    <div data-slot="message-verification-drawer" data-status={status} data-testid="message-verification-receipts">
      <p>
        <span data-testid="verification-status-summary">
          Verification · {status} · iter {iteration}/{maxIterations}
        </span>
        <code>{goalId}</code>
      </p>
      <p data-testid="verification-stage-a">Stage A — Deterministic Oracles ({stageA.passed ? 'passed' : 'failed'})</p>
      {stageA.checks.map((check) => (
        <Check key={check.receiptId} {...check} />
      ))}
      {stageB && <Verdict {...stageB} />}
      {failureChecklist.length > 0 && (
        <div data-testid="verification-failure-checklist">
          <Judged good={false}>Failure checklist</Judged>
          <ul>
            {failureChecklist.map((failure) => (
              <li key={failure}>{failure}</li>
            ))}
          </ul>
        </div>
      )}
    </div>
  )
}

/**
 * The one place where an outcome becomes a tone, shared by checks, verdict and failure texts.
 */
const Judged = ({ good, children }: { good: boolean; children: ComponentChildren }) => (
  <span data-tone={good ? 'primary' : 'danger'}>{children}</span>
)

/**
 * The drawer spreads a check into the props, so the props as a whole are the check and can go on
 * to `checkFacts`. Each fact can serve as its own key, because the facts of one check begin
 * differently.
 */
const Check = (check: GoalVerificationCheck) => (
  <div
    data-slot="verification-check"
    data-passed={String(check.passed)}
    data-testid={`verification-check-${check.receiptId}`}
  >
    <p>
      <Judged good={check.passed}>{check.passed ? 'PASS' : 'FAIL'}</Judged> · {check.label}{' '}
      <code>{check.receiptId}</code>
    </p>
    <p>{check.summary}</p>
    {checkFacts(check).map((fact) => (
      <code key={fact}>{fact}</code>
    ))}
  </div>
)

/** What was run, and how things stood. */
function checkFacts({ branch, command, exitCode, filePath, fileSizeBytes, headSha, pushed }: GoalVerificationCheck) {
  // Tested by type, not by truth, since an exit code of 0 has to be shown as well. It appears only
  // behind a command.
  const exit = typeof exitCode === 'number' ? ` (exit ${exitCode})` : ''
  const head = headSha ? ` @ ${headSha.slice(0, 12)}` : ''
  // Three cases: unknown says nothing, while false is told as "pushed=no". Like the commit, it is
  // shown only when there is a branch.
  const push = pushed === undefined ? '' : ` · pushed=${pushed ? 'yes' : 'no'}`
  // Compared with undefined so that an empty file still reads "(0 bytes)".
  const size = fileSizeBytes === undefined ? '' : ` (${fileSizeBytes} bytes)`
  // A check may have several of these or none. On branch main, with a commit and nothing pushed,
  // the second reads like "git: main @ 0123456789ab · pushed=no".
  return [
    command && `$ ${command}${exit}`,
    branch && `git: ${branch}${head}${push}`,
    filePath && `file: ${filePath}${size}`,
  ].filter((fact) => fact !== undefined && fact !== '')
}

/**
 * Only "approved" gets the good tone; any other verdict is shown as danger. A fail-closed reason
 * has the danger tone whatever the verdict, and the cited receipts get no line when there are
 * none.
 */
const Verdict = ({
  citedReceipts,
  failClosedReason,
  readOnlyEnforced,
  receiptId,
  summary,
  verdict,
}: GoalStageBVerdict) => (
  <div data-testid="verification-stage-b">
    <p>
      <Judged good={verdict === 'approved'}>
        Stage B ({verdict}
        {readOnlyEnforced && ' · RO'})
      </Judged>{' '}
      <code>{receiptId}</code>
    </p>
    <p>{summary}</p>
    {citedReceipts.length > 0 && (
      <p data-testid="verification-cited-receipts">Cited receipts: {citedReceipts.join(', ')}</p>
    )}
    {failClosedReason && (
      <p>
        <Judged good={false}>Fail-closed: {failClosedReason}</Judged>
      </p>
    )}
  </div>
)
