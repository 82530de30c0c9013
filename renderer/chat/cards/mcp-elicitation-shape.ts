/*
 * Sets down the contract of the elicitation card: what it is given, what it keeps, what it tells
 * itself and what it reports to its caller. Msg and Event are typed from the same shape, so a
 * changed payload shows as a type error where it is built.
 */
import { tagged } from '#platform/page/index.ts'
import type { McpElicitationRequest } from '#shared/contracts/chat-session.ts'

export interface McpElicitationCardShape {
  props: Omit<McpElicitationRequest, 'connectorId' | 'toolName' | 'requestState' | 'toolArgumentsJson'> & {
    disabled?: boolean
    /**
     * Locks the card while an answer is under way and shows the accept button as loading.
     */
    submitting?: boolean
    /** How the request ended. */
    resolvedState?: 'accepted' | 'declined' | 'cancelled' | 'signed_in'
    /** Why the last answer was not taken. */
    error?: string
    testId?: string
  }
  model: {
    values: Readonly<Record<string, string>>
    boolValues: Readonly<Record<string, boolean>>
    callbackUrl: string
    collapsed: boolean
    /**
     * What the card's own check found, or null; the error prop comes from the caller instead.
     */
    validationError: string | null
  }
  messages: {
    UpdatedTextField: { name: string; value: string }
    PickedEnumOption: { name: string; value: string }
    ToggledBooleanField: { name: string; checked: boolean }
    UpdatedCallbackUrl: { value: string }
    ToggledCollapsed: {}
    ClickedAccept: {}
    ClickedDecline: {}
    ClickedCancel: {}
  }
  events: {
    /**
     * The content is already serialised: an object by field name for a form, and one with
     * callbackUrl or nothing for a login.
     */
    Accepted: { requestKey: string; contentJson: string }
    Declined: { requestKey: string }
    Cancelled: { requestKey: string }
  }
}

export const Msg = tagged<McpElicitationCardShape['messages']>()
export const Event = tagged<McpElicitationCardShape['events']>()
