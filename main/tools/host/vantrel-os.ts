/*
 * Offers the appliance's status and control over its virtual machine runs, and forwards both to a
 * VantrelOs. One request type with optional fields serves all actions, so the control checks at
 * run time what the chosen action needs. A missing runId or tool is answered with `ok: false`
 * instead of an exception.
 */
import type { JsonRecord } from '#shared/json/fields.ts'

/** What outside agents may do where the program runs on the appliance's own system. */
export interface VantrelOsOperations {
  getVantrelOsStatus(): Promise<JsonRecord>
  vantrelOsVmmControl(request: VmmRequest & { readonly action: VmmAction }): Promise<JsonRecord>
}

/**
 * A new action also needs its own branch in `vantrelOsVmmControl`, or it would be handled as
 * `order_run`.
 */
export const vmmActions = ['list_runs', 'order_run', 'read_run_events', 'stop_run'] as const
export type VmmAction = (typeof vmmActions)[number]

export interface VmmRequest {
  /** Where the virtual machines' runs are kept. */
  readonly stateDir?: string
  readonly runId?: string
  readonly vmId?: string
  readonly cid?: number
  readonly unixSock?: string
  readonly tool?: string
  readonly cmd?: string
  readonly path?: string
  readonly content?: string
  readonly host?: string
  readonly port?: number
  readonly message?: string
  readonly idempotent?: true
  readonly vmRamGb?: number
  readonly vmCpus?: number
}

export interface VantrelOs {
  readonly status: () => Promise<JsonRecord>
  readonly vmm: {
    listRuns(request: VmmRequest): Promise<JsonRecord>
    orderRun(request: VmmRequest & { readonly runId: string; readonly tool: string }): Promise<JsonRecord>
    readRunEvents(request: VmmRequest & { readonly runId: string }): Promise<JsonRecord>
    stopRun(request: VmmRequest & { readonly runId: string }): Promise<JsonRecord>
  }
}

/**
 * `status` is handed on without its object, so it must not depend on `this`.
 */
export const vantrelOsOperations = ({ status, vmm }: VantrelOs): VantrelOsOperations => ({
  getVantrelOsStatus: status,
  async vantrelOsVmmControl({ action, runId, tool, ...request }) {
    const { stateDir } = request
    // Comes before the runId check because listing is the one action that needs no run.
    if (action === 'list_runs') return vmm.listRuns({ stateDir })
    if (!runId) return { ok: false, error: `Action "${action}" requires runId.` }
    if (action === 'read_run_events') return vmm.readRunEvents({ stateDir, runId })
    if (action === 'stop_run') return vmm.stopRun({ stateDir, runId })
    // What is left is `order_run`, which alone receives the other fields, such as `cmd` or
    // `vmCpus`.
    return tool ? vmm.orderRun({ ...request, runId, tool }) : { ok: false, error: 'Action "order_run" requires tool.' }
  },
})
