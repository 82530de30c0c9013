/*
 * Shows which adapter the local model answers with and how it was judged, once as a card and once
 * as a section of a side panel. Both views take the scorecard and the path of the loaded file from
 * their caller, draw nothing without a scorecard, and leave the single measurements to the shared
 * row of pills. The server lookup gives undefined unless the selected model is one of the two
 * accepted kinds, even when a local server is known.
 */
import type { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import type { Qwen4ServerSnapshot } from '#shared/contracts/local-model.ts'
import { isAgentTavikModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { passTone, RsiPill } from './pill.tsx'
import { SurgicalScorecardPills } from './scorecard-pills.tsx'

/** The server of Qwen4, while that is the model that answers. */
export const activeAdapterServer = ({ localModel, selectedModel }: AppModel): Qwen4ServerSnapshot | undefined =>
  isQwen4ModelId(selectedModel) || isAgentTavikModelId(selectedModel) ? localModel?.qwen4?.server : undefined

interface ActiveAdapter {
  /** Nothing is drawn without one. */
  readonly scorecard: AdapterScorecardSummary | null | undefined
  /**
   * Used for the displayed name alone; a missing path doesn't hide the view.
   */
  readonly activeLoraPath: string | null | undefined
}

export interface SurgicalLoraBannerProps extends ActiveAdapter {
  readonly onInspect3d?: () => void
}

/** Says below the composer that the local model answers with an adapter, and how that was judged. */
export const SurgicalLoraBanner = ({ scorecard, activeLoraPath, onInspect3d }: SurgicalLoraBannerProps) => {
  if (!scorecard) return null
  // Also the prefix of the pills below, which keeps their test ids apart from those of the side
  // panel when both are on the page.
  const id = 'app-surgical-lora-banner'
  const { adapterId, baseModelSha256, verdict } = scorecard
  return (
    <Card className="vx-rsi-card" testId={id} attrs={{ 'data-verdict': verdict }}>
      <div class="vx-rsi-line">
        <RsiPill
          tone={passTone(verdict === 'pass')}
          label="Surgical LoRA"
          value={`NIP-EVAL 3189 ${verdict.toUpperCase()}`}
          testId={`${id}-verdict-pill`}
        />
        <span class="vx-rsi-file" data-testid={`${id}-adapter-name`}>
          {surgicalAdapterDisplayName(activeLoraPath, adapterId)}
        </span>
        <span data-testid={`${id}-base-pin`}>base {baseModelSha256.slice(0, 12)}</span>
        {onInspect3d && (
          <Button color="secondary" variant="outline" size="xs" testId={`${id}-inspect-3d`} onClick={onInspect3d}>
            Inspect 3D
          </Button>
        )}
      </div>
      <SurgicalScorecardPills scorecard={scorecard} prefix={id} />
    </Card>
  )
}

/** The same in the panel beside a conversation. */
export const SurgicalLoraChatInfoSection = ({ scorecard, activeLoraPath }: ActiveAdapter) => {
  if (!scorecard) return null
  const id = 'chat-info-surgical-lora-section'
  // Any verdict other than "pass" counts as not passed and is shown in its own words, in capitals.
  const passed = scorecard.verdict === 'pass'
  return (
    <section class="vx-rsi-rail" aria-label="Active Surgical LoRA" data-testid={id}>
      <div class="vx-rsi-line">
        <h2>Surgical LoRA</h2>
        <RsiPill
          tone={passTone(passed)}
          value={passed ? 'NIP-EVAL PASS' : scorecard.verdict.toUpperCase()}
          testId={`${id}-verdict`}
        />
      </div>
      <span class="vx-rsi-file" data-testid={`${id}-adapter-file`}>
        {surgicalAdapterDisplayName(activeLoraPath, scorecard.adapterId)}
      </span>
      <SurgicalScorecardPills scorecard={scorecard} prefix={id} />
    </section>
  )
}

/**
 * Takes the last part of the path that isn't empty, splitting at both kinds of slash so that
 * Windows paths work everywhere: "C:\loras\a.gguf" gives "a.gguf" and "/loras/run7/" gives "run7".
 * A path that is missing, blank or only slashes falls back to the adapter's id, and a blank id to
 * the fixed name. That needs `||`, since `??` would keep an empty string.
 */
export const surgicalAdapterDisplayName = (path: string | null | undefined, adapterId = ''): string =>
  path?.trim().split(/[/\\]/).filter(Boolean).at(-1) || adapterId.trim() || 'surgical-attention-lora.gguf'
