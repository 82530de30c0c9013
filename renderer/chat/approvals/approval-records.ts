import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, number, recordReader, text } from '#shared/json/readers.ts'

/** An action that may run once enough people have allowed it. */
export interface AccessRequest {
  request_id: string
  action: string
  /** `pending`, `approved`, `consumed`, `denied`, `expired`, … */
  state: string
  approvals_required: number
  approvals_received: number
  /** The person may vote on it. */
  can_review: boolean
  can_resume: boolean
}

/** Steps in a browser that have stopped before one that somebody has to allow. */
export interface BrowserApproval {
  approval_id: string
  paused_at_index: number
  origin: string
  action_kind: string
  title: string
  target_label: string
}

export function readAccessRequest(value: unknown): AccessRequest | null {
  const request = readRequestFields(value)
  return request.request_id ? request : null
}

const readRequestFields = recordReader<AccessRequest>({
  request_id: text(),
  action: text('action'),
  state: text('pending'),
  approvals_required: number(1),
  approvals_received: number(),
  can_review: flag(),
  can_resume: flag(),
})

export function readBrowserApproval(value: unknown): BrowserApproval | null {
  const told: JsonRecord = recordOf(value) ?? {}
  const card: JsonRecord = recordOf(told.approval_card) ?? {}
  const approvalId = textOf(told.approval_id)
  if (!approvalId) return null
  const target = [card.targetLabel, card.targetSelector, card.targetUrl].map(trimmedTextOf).find(Boolean)
  return {
    approval_id: approvalId,
    paused_at_index: number()(told.paused_at_index),
    origin: textOf(card.origin) ?? '',
    action_kind: trimmedTextOf(card.actionKind) ?? trimmedTextOf(card.action_kind) ?? 'write',
    title: trimmedTextOf(card.title) ?? 'Browser action approval',
    target_label: target ?? '',
  }
}
