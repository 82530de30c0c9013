interface UndoneTurnProps {
  /** The cloud can't forget a turn: only the files are as before. */
  readonly keepsWords: boolean
  readonly onPutBack: () => void
}

/** Stands behind what is left of a turn that was taken back, until something else is said. */
export const UndoneTurn = ({ keepsWords, onPutBack }: UndoneTurnProps) => (
  <div data-slot="undone-turn" data-testid="app-undone-turn">
    <span>{keepsWords ? 'Files are as before this turn' : 'Turn undone'}</span>
    <button type="button" data-slot="undone-turn-put-back" onClick={() => onPutBack()}>
      Put back
    </button>
  </div>
)
