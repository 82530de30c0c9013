/*
 * Draws the button that names the selected model and asks its owner to show the dialog. The
 * selected id is looked up among the models for the icon, badge and local mark, while the label
 * can also be made from the id alone.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { shortcutLabel } from '../../ui/shortcut-label.ts'
import { modelIcon, modelTriggerLabel, statusToneColor } from './model-provider.ts'
import type { ModelPickerShape } from './shape.ts'

export const ModelTrigger = ({
  models,
  selectedModel,
  open,
  disabled,
  testId = 'app-model-trigger',
  onClick,
}: ModelPickerShape['props'] & { onClick: () => void }) => {
  // No row is found when the id is empty or not listed; 'anthropic/claude-x' then still reads
  // "Anthropic / claude-x", with the sparkles icon and no badge.
  const row = models.find(({ id }) => id === selectedModel)
  const { provider, model } = modelTriggerLabel(row, selectedModel)
  const name = provider ? `${provider} / ${model}` : model
  // The cost shows only when the status badge is null or undefined; an empty status text hides
  // both.
  const badge = row?.statusBadge ?? row?.costBadge
  return (
    <Button
      color="secondary"
      variant="ghost"
      size="xs"
      className="vx-model-trigger"
      disabled={disabled}
      testId={testId}
      attrs={{
        title: `${name} (${shortcutLabel("'")})`,
        'aria-label': `Choose model: ${name}`,
        'aria-haspopup': 'dialog',
        'aria-expanded': open ? 'true' : 'false',
        'data-local': row?.local ? 'true' : undefined,
      }}
      onClick={onClick}
    >
      <Icon name={row ? modelIcon(row) : 'sparkles'} />
      {provider && <span class="vx-model-trigger-provider">{provider} /</span>}
      <span class="vx-model-trigger-name">{model}</span>
      {badge && <Badge color={row && statusToneColor(row)}>{badge}</Badge>}
      <Icon name="chevron-down" />
    </Button>
  )
}
