/** The last lines that a running command has printed. */
export const LiveOutput = ({ text }: { text: string }) => (
  <pre data-slot="act-live" data-testid="act-live-output">
    {text}
  </pre>
)
