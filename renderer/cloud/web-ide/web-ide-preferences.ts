/*
 * Turns loosely typed JSON into web IDE preferences that can be used without further checks. One
 * path takes a change and keeps just the fields that make sense; the other takes what was stored
 * and fills each gap from the defaults, reusing the first. Numbers are clamped to fixed ranges on
 * both paths. A saved permission is read in the same spirit, but it is refused whole when an
 * essential part is missing.
 */
import type { SavedPermission } from '#shared/ipc/calls/permissions.ts'
import { booleanOf, type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'

/** Settings of a page in a plain browser. */
export interface WebIdePreferences {
  readonly panelOpen: boolean
  /** In pixels, as the size of the font. */
  readonly panelWidth: number
  readonly activePanelTab: 'files' | 'review' | 'context'
  readonly selectedModel: string
  readonly colorTheme: string
  readonly notificationsEnabled: boolean
  readonly interactiveApprovals: boolean
  readonly fontSize: number
}

const defaults: WebIdePreferences = {
  panelOpen: false,
  panelWidth: 440,
  activePanelTab: 'review',
  selectedModel: AGENT_TAVIK_MODEL_OPTION_ID,
  colorTheme: 'darklit',
  notificationsEnabled: true,
  interactiveApprovals: false,
  fontSize: 13,
}

const tabs = ['files', 'review', 'context'] as const
/**
 * The value is raised to `least` first and lowered to `most` last, so 5000 becomes 760 for the
 * panel and 20 becomes 18 for the font.
 */
const between = (least: number, most: number) => (value: number) => Math.min(most, Math.max(least, value))
const panelWidth = between(300, 760)
const fontSize = between(11, 18)

/** The fields of a change that make sense. */
export function acceptedChanges(told: JsonRecord): Partial<WebIdePreferences> {
  const [width, size] = [numberOf(told.panelWidth), numberOf(told.fontSize)]
  // A field that is missing or makes no sense becomes undefined here. Numbers are rounded before
  // they are clamped, so a width of 299.6 gives 300.
  const changes = {
    panelOpen: booleanOf(told.panelOpen),
    panelWidth: width === undefined ? undefined : panelWidth(Math.round(width)),
    activePanelTab: tabs.find((tab) => tab === told.activePanelTab),
    selectedModel: told.selectedModel === AGENT_TAVIK_MODEL_OPTION_ID ? AGENT_TAVIK_MODEL_OPTION_ID : undefined,
    colorTheme: trimmedTextOf(told.colorTheme),
    notificationsEnabled: booleanOf(told.notificationsEnabled),
    interactiveApprovals: booleanOf(told.interactiveApprovals),
    fontSize: size === undefined ? undefined : fontSize(Math.round(size)),
  }
  // Undefined fields must go, since spreading them over the defaults would overwrite good values
  // with undefined.
  return Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined))
}

/** As they were stored, perhaps by an older page. */
export function storedPreferences(stored: unknown): WebIdePreferences {
  const told = recordOf(stored) ?? {}
  return {
    ...defaults,
    ...acceptedChanges(told),
    panelWidth: panelWidth(numberOf(told.panelWidth) || defaults.panelWidth),
    fontSize: fontSize(numberOf(told.fontSize) || defaults.fontSize),
  }
}

/**
 * An absent or empty id or action gives null; a missing resource widens to '*'.
 */
export function readSavedPermission(value: unknown): SavedPermission | null {
  const told = recordOf(value)
  const [id, action] = [textOf(told?.id), textOf(told?.action)]
  return id && action ? { id, action, resource: textOf(told?.resource) ?? '*' } : null
}
