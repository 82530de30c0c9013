const registered = new Set<{ readonly element: Element }>()

/** Makes an element count as modal while it is in the document, until the returned function is called. */
export function registerModal(element: Element): () => void {
  const entry = { element }
  registered.add(entry)
  return () => {
    registered.delete(entry)
  }
}

/** Whether something modal is open, so that shortcuts of the page behind it should rest. */
export function isModalOpen(): boolean {
  for (const { element } of registered) if (element.isConnected) return true
  return false
}
