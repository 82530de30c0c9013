/*
 * Draws the drawer in which people allow or refuse what agents have asked for, and holds its
 * state. A new scope triggers a load; its answer fills two lists, of access requests and of paused
 * browser actions. A click on a card marks its id as busy and starts a command, whose outcome
 * comes back as Settled, which frees the id, keeps the notice and loads the lists again. Null
 * lists mean "not known" throughout, and are never shown as empty.
 */
import type { ComponentChildren } from 'preact'
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { ActionScope } from '../../cloud/invoke-action.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Badge, type BadgeProps } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { SteadyGroup } from '../../ui/primitives/steady-group.tsx'
import {
  type Answered,
  type Approvals,
  DecideAccessRequest,
  type Decision,
  LoadGovernanceApprovals,
  ResolveBrowserApproval,
  ResumeAccessRequest,
} from '../commands/approval-commands.ts'
import type { AccessRequest, BrowserApproval } from './approval-records.ts'
import './approvals.css'

interface GovernanceApprovalsShape {
  props: ActionScope
  model: {
    /** Whose lists these are. */
    readonly loadedKey: string
    /**
     * Disables only the refresh button; the cards can still be answered during a load.
     */
    readonly loading: boolean
    /** Whose answers are under way. */
    readonly busyIds: readonly string[]
    /** Null as long as the cloud has told none, here and below. */
    readonly accessRequests: readonly AccessRequest[] | null
    readonly browserApprovals: readonly BrowserApproval[] | null
    /** What came of the last answer. */
    readonly answered: Answered | null
    /** Why the lists may be old. */
    readonly failure: string | null
  }
  messages: {
    ClickedClose: {}
    Load: {}
    /**
     * Carries the key of the scope it was asked for, so that a late answer can be told from a
     * current one.
     */
    Loaded: Approvals & { readonly key: string }
    Decided: { requestId: string; decision: Decision }
    Resumed: { requestId: string }
    Resolved: { approvalId: string; decision: Decision }
    /**
     * Ends each of the three kinds of answer, whether it went well or not; answered.ok tells
     * which.
     */
    Settled: { id: string; answered: Answered }
  }
  events: { Closed: {} }
}
type Model = GovernanceApprovalsShape['model']
const Msg = tagged<GovernanceApprovalsShape['messages']>()
const Event = tagged<GovernanceApprovalsShape['events']>()

/**
 * Joins kind and id, so an account and a project with the same id stay apart: scope "project" and
 * id "p" give "project:p".
 */
const keyOf = ({ scope, scopeId }: ActionScope) => `${scope}:${scopeId}`
/**
 * What is forgotten on a change of scope. busyIds isn't among it: each id leaves that list when
 * its own command settles.
 */
const nothingKnown = { accessRequests: null, browserApprovals: null, answered: null, failure: null }

/** What agents may not do alone, and wait for people to allow. */
export const GovernanceApprovals = component<GovernanceApprovalsShape>('GovernanceApprovalsDrawer', {
  // The empty loadedKey matches no real key, since those contain a colon, and so the first load
  // starts by itself.
  init: () => ({ loadedKey: '', loading: false, busyIds: [], ...nothingKnown }),
  // Asks for a load as long as the model belongs to another scope than the props. Load sets
  // loadedKey at once, before any answer comes, which takes this entry away again; a failed load
  // is therefore not repeated from here.
  subscriptions: ({ loadedKey }, props) => [
    keyOf(props) !== loadedKey && once(`vantrel/GovernanceApprovalsAutoLoad/${keyOf(props)}`, Msg.Load()),
  ],
  update: {
    ClickedClose: (model) => [model, Event.Closed()],
    // Serves both the refresh button and a change of scope. On a refresh the old lists stay in
    // view and only the last notice goes; in a new scope everything known goes, so that one
    // scope's requests never stand under another.
    Load: (model, _, props) => {
      const key = keyOf(props)
      return load(set(model, key === model.loadedKey ? { answered: null } : { ...nothingKnown, loadedKey: key }), props)
    },
    // An answer for a scope that has been left is dropped, and loading stays on for the load that
    // replaced it. A list that came as null keeps the one already held, while failure is always
    // replaced, so a good load clears the old reason. If only the browser list fails, the access
    // requests are still renewed.
    Loaded: (model, { key, failure, ...told }) => {
      if (key !== model.loadedKey) return model
      return set(model, {
        loading: false,
        accessRequests: told.accessRequests ?? model.accessRequests,
        browserApprovals: told.browserApprovals ?? model.browserApprovals,
        failure,
      })
    },
    // The id becomes busy in the same step that starts the command, so the card's buttons are
    // disabled while the answer is under way. Resumed and Resolved follow the same pattern.
    Decided: (model, { requestId, decision }, { scope, scopeId }) => [
      busy(model, requestId),
      DecideAccessRequest({ scope, scopeId, requestId, decision }).as(settled(requestId)),
    ],
    Resumed: (model, { requestId }, { scope, scopeId }) => [
      busy(model, requestId),
      ResumeAccessRequest({ scope, scopeId, requestId }).as(settled(requestId)),
    ],
    Resolved: (model, { approvalId, decision }, { scope, scopeId }) => [
      busy(model, approvalId),
      ResolveBrowserApproval({ scope, scopeId, approvalId, decision }).as(settled(approvalId)),
    ],
    // Loads again after a failure too, as the cloud may have moved on. It calls load directly
    // instead of going through Load, which would wipe the notice that has just been set.
    Settled: (model, { id, answered }, props) =>
      load(set(model, { busyIds: model.busyIds.filter((busyId) => busyId !== id), answered }), props),
  },
  view({ model, send }) {
    const { accessRequests, answered, browserApprovals, busyIds, failure, loading } = model
    // Approved requests count as open beside pending ones, since they may still wait to be
    // resumed. Consumed, denied and expired ones stay in the list below but not in the count.
    const open = accessRequests?.filter(({ state }) => state === 'pending' || state === 'approved')
    // An unknown list adds 0 here, so the sum alone can't tell "none" from "not known". The badge
    // therefore shows a 0 only when both lists are there: one open request and no browser list
    // gives 1, no open request and no browser list gives no badge.
    const pending = (open?.length ?? 0) + (browserApprovals?.length ?? 0)
    return (
      <aside
        class="vx-approvals"
        aria-label="Pending approvals"
        data-pending-count={pending}
        data-testid="governance-approvals-drawer"
      >
        <header>
          <Icon name="shield" />
          <h2>Pending Approvals</h2>
          {(pending > 0 || (open && browserApprovals)) && (
            <Badge color={pending > 0 ? 'warning' : 'secondary'}>{pending}</Badge>
          )}
          <span class="vx-approvals-space" />
          <IconButton
            icon="refresh"
            label="Refresh pending approvals"
            testId="approvals-refresh-btn"
            disabled={loading}
            onClick={() => send(Msg.Load())}
          />
          <IconButton
            icon="x"
            label="Close approvals drawer"
            testId="approvals-close-btn"
            onClick={() => send(Msg.ClickedClose())}
          />
        </header>
        {answered && (
          <Alert color={answered.ok ? 'success' : 'danger'} description={answered.notice} testId="approvals-notice" />
        )}
        {failure && <Alert color="danger" description={failure} testId="approvals-failure" />}
        <Section
          title="Governance Access Requests (k-of-n)"
          empty="No governance access requests in this scope."
          testId="approvals-access-requests-section"
        >
          {accessRequests?.map((request) => (
            <AccessRequestCard
              key={request.request_id}
              request={request}
              busy={busyIds.includes(request.request_id)}
              onDecide={(decision) => send(Msg.Decided({ requestId: request.request_id, decision }))}
              onResume={() => send(Msg.Resumed({ requestId: request.request_id }))}
            />
          ))}
        </Section>
        <Section title="Paused Browser Actions" empty="No paused browser actions." testId="approvals-browser-section">
          {browserApprovals?.map((approval) => (
            <BrowserApprovalCard
              key={approval.approval_id}
              approval={approval}
              busy={busyIds.includes(approval.approval_id)}
              onResolve={(decision) => send(Msg.Resolved({ approvalId: approval.approval_id, decision }))}
            />
          ))}
        </Section>
      </aside>
    )
  },
})

/**
 * Several answers can be under way at once, each with its own id in the list. The notice of the
 * previous answer goes, so it can't be taken for the outcome of this one.
 */
const busy = (model: Model, id: string) => set(model, { busyIds: [...model.busyIds, id], answered: null })
/**
 * Binds the id before the command runs, because the command's result is handed on without it.
 */
const settled = (id: string) => (answered: Answered) => Msg.Settled({ id, answered })

/**
 * Takes the key along in the closure, so Loaded carries the scope of the question and not the one
 * that is current when the answer arrives.
 */
function load(model: Model, { scope, scopeId }: ActionScope) {
  const key = keyOf({ scope, scopeId })
  const asked = LoadGovernanceApprovals({ scope, scopeId }).as((told) => Msg.Loaded({ ...told, key }))
  return [set(model, { loading: true }), asked] as const
}

interface SectionProps {
  readonly title: string
  readonly empty: string
  readonly testId: string
  /** Without a list there is nothing to tell. */
  readonly children: readonly ComponentChildren[] | undefined
}

/**
 * Undefined children, from a list not yet known, draw nothing at all, not even the heading. An
 * empty list draws the heading with 0 and the sentence for the empty case.
 */
const Section = ({ title, empty, testId, children }: SectionProps) =>
  children && (
    <section data-testid={testId}>
      <h3>
        {title} <Badge>{children.length}</Badge>
      </h3>
      {children.length === 0 ? <p>{empty}</p> : children}
    </section>
  )

/**
 * States that aren't listed, pending among them, fall back to "warning" where the card is drawn.
 */
const stateColors: Readonly<Record<string, BadgeProps['color']>> = {
  approved: 'success',
  consumed: 'success',
  denied: 'danger',
  expired: 'danger',
}

interface AccessRequestCardProps {
  readonly request: AccessRequest
  readonly busy: boolean
  readonly onDecide: (decision: Decision) => void
  readonly onResume: () => void
}

/**
 * The state decides which buttons there are: a pending request has Approve and Deny, an approved
 * one has Resume if can_resume is set, and the others have none. Someone who may not review still
 * sees the two answers, but disabled.
 */
const AccessRequestCard = ({ request, busy, onDecide, onResume }: AccessRequestCardProps) => {
  const { request_id: id, action, state, can_resume, can_review } = request
  return (
    <article data-testid={`access-request-card-${id}`}>
      <h4>{action}</h4>
      <p>
        <Badge color={stateColors[state] ?? 'warning'}>{state}</Badge>{' '}
        <Badge>
          {request.approvals_received}/{request.approvals_required} approved
        </Badge>{' '}
        {id}
      </p>
      {state === 'pending' && (
        <Answers
          yes="Approve"
          disabled={busy || !can_review}
          testIds={[`access-request-approve-${id}`, `access-request-deny-${id}`]}
          onAnswer={onDecide}
        />
      )}
      {state === 'approved' && can_resume && (
        <div class="vx-approvals-answers">
          <SteadyGroup>
            <Button size="sm" disabled={busy} testId={`access-request-resume-${id}`} onClick={onResume}>
              <Icon name="play" size={14} /> Resume action
            </Button>
          </SteadyGroup>
        </div>
      )}
    </article>
  )
}

interface BrowserApprovalCardProps {
  readonly approval: BrowserApproval
  readonly busy: boolean
  readonly onResolve: (decision: Decision) => void
}

/**
 * Has no state to check: each approval in the list gets both answers. Without a target only the
 * kind of action is shown, with no colon after it.
 */
const BrowserApprovalCard = ({ approval, busy, onResolve }: BrowserApprovalCardProps) => {
  const { approval_id: id, action_kind: kind, origin, target_label: target } = approval
  return (
    <article data-testid={`browser-approval-card-${id}`}>
      <h4>
        {approval.title} <Badge>step #{approval.paused_at_index}</Badge>
      </h4>
      {origin && <p>{origin}</p>}
      <p>{target ? `${kind}: ${target}` : kind}</p>
      <Answers
        yes="Approve & Resume"
        disabled={busy}
        testIds={[`browser-approval-approve-${id}`, `browser-approval-deny-${id}`]}
        onAnswer={onResolve}
      />
    </article>
  )
}

interface AnswersProps {
  readonly yes: string
  readonly disabled: boolean
  /** Of the buttons that allow and refuse. */
  readonly testIds: readonly [string, string]
  /**
   * Both buttons report here, with "approve" or "deny"; the card that draws them knows which id is
   * meant.
   */
  readonly onAnswer: (decision: Decision) => void
}

const Answers = ({ yes, disabled, testIds: [approve, deny], onAnswer }: AnswersProps) => (
  <div class="vx-approvals-answers">
    <SteadyGroup>
      <Button size="sm" disabled={disabled} testId={approve} onClick={() => onAnswer('approve')}>
        <Icon name="check" size={14} /> {yes}
      </Button>
    </SteadyGroup>
    <Button
      color="secondary"
      variant="outline"
      size="sm"
      disabled={disabled}
      testId={deny}
      onClick={() => onAnswer('deny')}
    >
      <Icon name="x" size={14} /> Deny
    </Button>
  </div>
)

interface IconButtonProps {
  readonly icon: IconName
  readonly label: string
  readonly testId: string
  readonly disabled?: boolean
  readonly onClick: () => void
}

/**
 * The icon has no text, so the label goes into aria-label. The remaining props pass straight
 * through to Button.
 */
const IconButton = ({ icon, label, ...props }: IconButtonProps) => (
  <Button color="secondary" variant="ghost" size="sm" uniform attrs={{ 'aria-label': label }} {...props}>
    <Icon name={icon} />
  </Button>
)
