import { Port, port } from '#platform/page/index.ts'

/** What one is selecting, or has selected to copy it, stays. */
const ShowNewest = port('chat/ShowNewestOutput', (element, { text }: { text: string }) => {
  let newest = text
  const show = () => {
    const selection = getSelection()
    const isSelected = selection?.isCollapsed === false && selection.containsNode(element, true)
    if (!isSelected && !element.matches(':active') && element.textContent !== newest) element.textContent = newest
  }
  show()
  document.addEventListener('selectionchange', show)
  return {
    change({ text }) {
      newest = text
      show()
    },
    detach: () => document.removeEventListener('selectionchange', show),
  }
})

/** The last lines that a running command has printed. */
export const LiveOutput = ({ text }: { text: string }) => (
  <Port of={ShowNewest} args={{ text }}>
    <pre data-slot="act-live" data-testid="act-live-output" />
  </Port>
)
