import { boundedIpoProfile, colleagueProfile } from '#shared/surgery/admission.ts'
import { surgeryFamilies } from '#shared/surgery/families.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { Figures } from '../viz/pane/figures.tsx'
import { OutcomeNote } from './outcome-note.tsx'
import type { StudioHere } from './studio-here.ts'
import { Msg } from './studio-shape.ts'
import { SubpanelHead } from './subpanel-head.tsx'

const shownJobs = 4

/** Writes down that an adapter is wanted. Nobody trains one yet. */
export const CommissionForm = (here: StudioHere) => {
  const { model, send, snapshot } = here
  const { defaultMaxKlNats, defaultVarKeep, displayName } = surgeryFamilies[snapshot.modelFamily]
  const jobs = snapshot.recentCommissionedJobs.slice(0, shownJobs)
  const ipo = { objectiveProfile: boundedIpoProfile, maxKlNats: defaultMaxKlNats, usdCapCents: 1500 }
  const colleagues = { objectiveProfile: colleagueProfile, maxKlNats: 0.08, usdCapCents: 2500 }
  return (
    <div class="vx-studio-subpanel" data-testid="app-surgery-commission">
      <SubpanelHead {...here} title="Commission run" note="Written down only" />
      <Figures
        label="Commission specification"
        figures={[
          { label: 'Family', value: displayName, testId: 'app-surgery-comm-family' },
          { label: 'Surface', value: 'attention-no-gate (r=32)', testId: 'app-surgery-comm-surface' },
          {
            label: 'Null-space',
            value: `${Math.round(defaultVarKeep * 100)}% benign variance`,
            testId: 'app-surgery-comm-varkeep',
          },
          {
            label: 'KL budget',
            value: `≤ ${defaultMaxKlNats.toFixed(2)} nats (Top-128)`,
            testId: 'app-surgery-comm-kl',
          },
        ]}
      />
      {/* Below the buttons it would often be out of sight. */}
      <OutcomeNote outcome={model.outcome} />
      <div class="vx-studio-line">
        <Button
          size="sm"
          variant="soft"
          testId="app-surgery-queue-ipo-btn"
          onClick={() => send(Msg.SurgeryStudioSubmittedCommission(ipo))}
        >
          Queue Bounded-IPO ($15.00)
        </Button>
        <Button
          size="sm"
          variant="soft"
          color="secondary"
          testId="app-surgery-queue-colleague-btn"
          onClick={() => send(Msg.SurgeryStudioSubmittedCommission(colleagues))}
        >
          Queue Colleague GRPO ($25.00)
        </Button>
      </div>
      <p class="vx-studio-quiet">Runs are only written down for now. Nothing is trained, and nothing is charged.</p>
      {jobs.map(({ jobId, maxKlNats, status, usdCapCents, varKeep }) => (
        <div key={jobId} class="vx-studio-job">
          <strong>{jobId}</strong>
          <span>
            {status} · ${(usdCapCents / 100).toFixed(2)}
          </span>
          <span>
            U={Math.round(varKeep * 100)}% · KL≤{maxKlNats}
          </span>
        </div>
      ))}
    </div>
  )
}
