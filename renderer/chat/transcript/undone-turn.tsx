/** Stands in the place of a turn that was taken back, until something else is said. */
export const UndoneTurn = ({ onPutBack }: { readonly onPutBack: () => void }) => (
  <div data-slot="undone-turn" data-testid="app-undone-turn">
    <span>Turn undone</span>
    <button type="button" data-slot="undone-turn-put-back" onClick={() => onPutBack()}>
      Put back
    </button>
  </div>
)
