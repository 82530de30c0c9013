import { DictationSection } from '../../voice/view/dictation-section.tsx'
import { VoiceSection } from '../../voice/view/voice-section.tsx'
import type { AppPart } from '../shell/app-part.ts'
import { AccountSection } from './account-section.tsx'
import { AgentsSection } from './agents-section.tsx'
import { LocalModels } from './local-models.tsx'
import { PermissionsSection } from './permissions-section.tsx'
import { ProgramSection } from './program-section.tsx'
import { ServersSection } from './servers-section.tsx'
import { ToolsSection } from './tools-section.tsx'

/** The settings, from top to bottom. What nobody can set here, a section leaves out itself. */
export const settingsSections: readonly AppPart[] = [AccountSection, ProgramSection, PermissionsSection]

/** They follow, and stand on what the host tells. */
export const hostSections: readonly AppPart[] = [
  LocalModels,
  ServersSection,
  AgentsSection,
  ToolsSection,
  VoiceSection,
  DictationSection,
]
