import { Schema } from 'effect'
import { maybe, text } from '../../contract/fields.ts'
import { cloudWrite } from '../cloud-command.ts'

/** Starts and stops the workflows of a project, and answers what their runs ask. */
export const workflowCommands = {
  StartWorkflowRun: cloudWrite(
    'vantrel/StartWorkflowRun',
    'POST /api/projects/{projectId}/workflows/{workflowId}/runs',
    {
      ...text('projectId workflowId'),
      ...maybe({ payload: Schema.Record(Schema.String, Schema.Unknown), ...text('title') }),
    },
  ),
  CancelWorkflowRun: cloudWrite(
    'vantrel/CancelWorkflowRun',
    'POST /api/projects/{projectId}/workflows/runs/{runId}/cancel',
    { ...text('projectId runId'), ...maybe(text('reason')) },
  ),
  ResumeWorkflowRun: cloudWrite(
    'vantrel/ResumeWorkflowRun',
    'POST /api/projects/{projectId}/workflows/runs/{runId}/resume',
    text('projectId runId'),
  ),
  AnswerWorkflowQuestion: cloudWrite(
    'vantrel/AnswerWorkflowQuestion',
    'POST /api/projects/{projectId}/workflows/runs/{runId}/questions/{stepName}/answer',
    { ...text('projectId runId stepName choice'), ...maybe(text('reason')) },
  ),
  WithdrawWorkflowQuestion: cloudWrite(
    'vantrel/WithdrawWorkflowQuestion',
    'POST /api/projects/{projectId}/workflows/runs/{runId}/questions/{stepName}/withdraw',
    { ...text('projectId runId stepName'), ...maybe(text('reason')) },
  ),
}
