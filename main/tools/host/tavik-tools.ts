/*
 * Declares the tools through which outside agents read Agent Tavik's ledger, work with its
 * fast-path rules and delegate tasks. A `call` reads and checks the arguments and then passes them
 * to a backend method. Those methods are optional, and a missing one makes the call yield
 * undefined. Policy such as shadow mode or asking the person isn't applied here but behind the
 * backend, in tavik-operations.ts.
 */
import { controlPlaneStatusApp } from '../../host/schemes/control-plane-status-app.ts'
import { boolean, type HostTool, number, object, oneOf, string } from './host-tool.ts'

/**
 * Used twice, in the schema that agents see and in the check of what they send, so the two can't
 * drift apart.
 */
const modes = ['read_only', 'worktree_patch', 'in_place'] as const
const efforts = ['low', 'medium', 'high', 'max'] as const
const channels = ['in_app', 'email', 'slack', 'sms', 'mcp_push'] as const
/**
 * Accepted spellings and the delegate that each one means. Keys have to be in lower case, because
 * the given target is lowered before it is compared: `AGY` becomes `agy` and leads to
 * `antigravity`.
 */
const delegates = new Map([
  ['antigravity', 'antigravity'],
  ['agy', 'antigravity'],
  ['claude', 'claude'],
] as const)

/** Agents know these two from other hosts. This one has no way to put questions to people elsewhere. */
const notOffered = () => undefined

export const tavikTools: readonly HostTool[] = [
  {
    name: 'GetAgentTavikLedger',
    description:
      "Reads Agent Tavik's live TavikSymbolicStateLedger (epochIndex, verifiedFacts, falsifiedDeadEnds, activeHypotheses, subgoals, predictionCalibration) and <epoch_ledger> XML for a session.",
    properties: { sessionId: string },
    // Without a sessionId the backend gets an empty record, which leaves the choice of session to
    // it.
    call: (backend, args) => backend.getAgentTavikLedger?.(args.texts('sessionId')),
  },
  {
    name: 'ListFastPathRules',
    description:
      'Lists all registered Agent Tavik Fast-Path & Reflex Response rules (R0 canned, R1 read-only lookups, R2 micro-classified), modes, and registered read-only lookup providers.',
    properties: {},
    call: (backend) => backend.listFastPathRules?.(),
  },
  {
    name: 'TestFastPathPrompt',
    description:
      "Dry-run evaluates a prompt against Agent Tavik's Fast-Path normalizer, #authority tavik_fastpath_admit gate, and rule registry without executing a turn.",
    properties: { prompt: string, cwd: string, conversationId: string },
    required: ['prompt'],
    // A missing prompt is answered with a record here, where DelegateToExternalAgent throws. The
    // answer is wrapped in a promise to match what the backend method returns.
    call(backend, args) {
      const { prompt, ...place } = args.texts('prompt', 'cwd', 'conversationId')
      if (prompt) return backend.testFastPathPrompt?.({ prompt, ...place })
      return Promise.resolve({ ok: false, error: 'TestFastPathPrompt requires a non-empty prompt.' })
    },
  },
  {
    name: 'RegisterFastPathRule',
    description:
      'Schema-validates, runs the >=100-case anti-hijack qualification suite, and registers a new declarative Agent Tavik Fast-Path rule (defaults to shadow mode unless promoteActive=true).',
    properties: { rule: object, promoteActive: boolean },
    required: ['rule'],
    // The rule goes on exactly as given, with no check at this point. Only a literal true promotes
    // it: the text 'true' counts as false, and the rule is then registered in shadow mode.
    call: (backend, args) =>
      backend.registerFastPathRule?.({ rule: args.value('rule'), promoteActive: args.isTrue('promoteActive') }),
  },
  {
    name: 'GetFastPathTelemetry',
    description:
      'Returns Agent Tavik Fast-Path hit counts, shadow counterfactual counts, estimated TTFT milliseconds saved, explicit escalations, and auto-demoted rules.',
    properties: {},
    call: (backend) => backend.getFastPathTelemetry?.(),
  },
  {
    name: 'SynthesizeSessionInteraction',
    description:
      "Synthesizes a pointed multiple-choice Interaction ([ASK] digest draft) and secret-redacted supporting context from a session's TavikSymbolicStateLedger, enforcing #authority taint safety.",
    properties: {
      sessionId: string,
      guidance: string,
      channel: oneOf(channels),
      sessionTainted: boolean,
      confirmTaintedSend: boolean,
    },
    call: notOffered,
  },
  {
    name: 'ResolveSessionInteraction',
    description:
      "Folds a resolved stakeholder Interaction into Agent Tavik's compactionImmuneConstraints at an Epoch boundary and optionally resumes the session.",
    properties: {
      sessionId: string,
      interactionId: string,
      title: string,
      prompt: string,
      channel: oneOf(channels),
      respondentLabel: string,
      choiceId: string,
      choiceLabel: string,
      freeformText: string,
      resumeNow: boolean,
    },
    required: ['sessionId', 'interactionId', 'title', 'prompt'],
    call: notOffered,
  },
  {
    name: 'GetExternalDelegatesStatus',
    resourceUri: controlPlaneStatusApp.uri,
    description:
      'Returns installation, authentication, version, quota, and warm-pool readiness status for sovereign external coding delegates (`antigravity` and `claude`).',
    properties: {},
    call: (backend) => backend.getExternalDelegatesStatus?.(),
  },
  {
    name: 'DelegateToExternalAgent',
    description:
      "Delegates a coding or review subtask to Google Antigravity (`antigravity`) or Claude Agent SDK (`claude`) under Agent Tavik's #authority taint gate, Class-E diff verification, and local `verifyCommand` check.",
    properties: {
      target: oneOf(['antigravity', 'claude']),
      prompt: string,
      description: string,
      mode: oneOf(modes),
      verifyCommand: string,
      sessionId: string,
      parentSessionId: string,
      model: string,
      effort: oneOf(efforts),
      maxBudgetUsd: number,
    },
    required: ['target', 'prompt'],
    call(backend, args) {
      // Searches the entries instead of using `get`, because the map's key type admits just the
      // known spellings and the given text can be anything. A missing or unknown target gives
      // undefined, which the check below refuses.
      const target = [...delegates].find(([name]) => name === args.text('target')?.toLowerCase())?.[1]
      const prompt = args.text('prompt')
      // The schema's `required` list only tells agents what to send; this check is what stops a
      // call with a blank prompt or an unknown target.
      if (!target || !prompt) {
        throw new Error("DelegateToExternalAgent requires target ('antigravity' | 'claude') and prompt")
      }
      // An unknown mode or effort doesn't stop the call: `effort: 'huge'` arrives as undefined.
      // Missing texts and numbers have no key in the request at all.
      return backend.delegateToExternalAgent?.({
        target,
        prompt,
        mode: args.choice('mode', modes),
        effort: args.choice('effort', efforts),
        ...args.texts('description', 'verifyCommand', 'sessionId', 'parentSessionId', 'model'),
        ...args.numbers('maxBudgetUsd'),
      })
    },
  },
]
