/*
 * Holds the entries of the header's menu as data: a label, the message that picking it sends, and
 * optional tests that read from the model whether it is shown and whether it is on. The header
 * finds a picked entry again by its value, so no two entries may have the same one. The messages
 * are built once, when the module loads, and hold nothing that depends on the current model.
 */
import { AppMsg } from '../../app/model/messages.ts'
import { canShowQwen4Viz, shownViz } from '../../app/model/shown-viz.ts'
import { shiftedShortcutLabel, shortcutLabel } from '../../ui/shortcut-label.ts'
import { type MenuEntry, shownEntries } from './menu-entry.ts'
import { openPlace } from './places.ts'

/** What the header's menu offers, in this order. */
const headerMenu: readonly MenuEntry[] = [
  {
    value: 'back',
    label: 'Back',
    icon: 'arrow-left',
    testId: 'app-settings-back',
    message: AppMsg.ClosedSettings(),
    // Without an open place there is nothing to go back from.
    isShown: (model) => openPlace(model) !== undefined,
  },
  {
    value: 'focus',
    label: 'Focus',
    icon: 'maximize-2',
    detail: shortcutLabel('.'),
    testId: 'app-header-focus-btn',
    message: AppMsg.ToggledFocusMode(),
  },
  {
    value: 'voice',
    label: 'Voice',
    icon: 'audio-lines',
    testId: 'app-header-voice-btn',
    message: AppMsg.ToggledVoiceView(),
    // Voice and the next two entries take turns: with 'none' only this one shows, with any other
    // state of the call only Mute and End voice.
    isShown: ({ voiceCall }) => voiceCall === 'none',
  },
  {
    value: 'voice-mute',
    label: 'Mute',
    icon: 'mic-off',
    testId: 'app-voice-mini-mute',
    message: AppMsg.VoiceToggledMute(),
    isShown: ({ voiceCall }) => voiceCall !== 'none',
    // Being muted is a state of the call, not a flag beside it, so a muted call still differs from
    // 'none' and can be ended.
    isOn: ({ voiceCall }) => voiceCall === 'muted',
  },
  {
    value: 'voice-end',
    label: 'End voice',
    icon: 'x',
    testId: 'app-voice-mini-end',
    message: AppMsg.VoiceDisconnectRequested(),
    isShown: ({ voiceCall }) => voiceCall !== 'none',
  },
  {
    value: 'approvals',
    label: 'Approvals',
    icon: 'shield',
    testId: 'app-header-approvals-btn',
    message: AppMsg.ToggledApprovalsDrawer(),
    isShown: ({ authState }) => authState === 'signed_in',
    isOn: ({ rightPaneMode }) => rightPaneMode === 'approvals',
  },
  {
    value: 'surgery',
    label: 'Surgery',
    icon: 'layers',
    detail: shiftedShortcutLabel('U'),
    testId: 'app-header-surgery-btn',
    message: AppMsg.ToggledViz({ pane: 'surgery_studio' }),
    isOn: (model) => shownViz(model) === 'surgery_studio',
  },
  {
    value: 'qwen4',
    label: 'Qwen4 view',
    icon: 'cpu',
    detail: shiftedShortcutLabel('I'),
    testId: 'app-header-qwen4-3d-btn',
    message: AppMsg.ToggledViz({ pane: 'qwen4_inference' }),
    isShown: canShowQwen4Viz,
    isOn: (model) => shownViz(model) === 'qwen4_inference',
  },
]

export const headerEntries = shownEntries(headerMenu)
