/*
 * Shows what an agent can put before the user: a form to fill in, a sign-in to follow, and the
 * receipt of a goal that was checked and not met. All of it is constant data handed to the real
 * chat components, with no callbacks, so nothing is sent from here.
 */
import type { GoalVerificationReceipt } from '#shared/contracts/goal-verification.ts'
import { McpElicitationCard } from '../../chat/cards/mcp-elicitation-card.tsx'
import { MessageInfoToggle } from '../../chat/transcript/message-info-toggle.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * One failed check is enough to fail the stage: the tests pass, the push does not. The goal is
 * still active at iteration 2 of 3. The checklist stands both in the stage and on the receipt, so
 * change the two together. The times are constants, which keeps the specimen the same on each run.
 */
const failedGoal: GoalVerificationReceipt = {
  kind: 'goal_verification_receipt',
  goalId: 'goal-7',
  iteration: 2,
  maxIterations: 3,
  status: 'active',
  stageA: {
    passed: false,
    checks: [
      {
        receiptId: 'r1',
        kind: 'verify_command',
        label: 'Tests',
        passed: true,
        summary: 'All pass',
        command: 'npm test',
        exitCode: 0,
      },
      {
        receiptId: 'r2',
        kind: 'git_state',
        label: 'Pushed',
        passed: false,
        summary: 'One commit is only here',
        branch: 'main',
        pushed: false,
      },
    ],
    failureChecklist: ['Push the last commit'],
    durationMs: 1200,
    checkedAt: 1,
  },
  failureChecklist: ['Push the last commit'],
  verifiedAt: 1,
}

export const section: GallerySection = {
  title: 'Requests and receipts',
  // The form covers a string with fixed choices, a free string and an optional boolean.
  view: () => (
    <>
      <Specimen name="A form">
        <McpElicitationCard
          requestKey="form"
          mode="form"
          serverName="Tracker"
          message="Which project shall the issue go to?"
          fields={[
            { name: 'project', title: 'Project', type: 'string', required: true, enumValues: ['Desktop', 'Website'] },
            { name: 'title', title: 'Title', type: 'string', required: true },
            { name: 'urgent', title: 'Urgent', type: 'boolean' },
          ]}
        />
      </Specimen>
      <Specimen name="A sign-in">
        <McpElicitationCard
          requestKey="sign-in"
          mode="oauth"
          serverName="Tracker"
          message="Tracker wants to know who you are."
          url="https://tracker.example.com/login"
        />
      </Specimen>
      <Specimen name="A goal">
        <MessageInfoToggle infoText="Neon" verification={failedGoal} />
      </Specimen>
    </>
  ),
}
