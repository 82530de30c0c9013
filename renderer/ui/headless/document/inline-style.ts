type Properties = Readonly<Record<string, string>>

/** Returns a function that puts back what the properties are now. */
export function saveStyleProps({ style }: HTMLElement, names: ReadonlyArray<string>): () => void {
  const saved = names.map((name) => [name, style.getPropertyValue(name), style.getPropertyPriority(name)] as const)
  return () => {
    for (const [name, value, priority] of saved) style.setProperty(name, value, priority) // an empty value removes it
  }
}

/** Sets properties and returns a function that undoes it. */
export function setStyleProps(element: HTMLElement, properties: Properties, priority = ''): () => void {
  const restore = saveStyleProps(element, Object.keys(properties))
  for (const [name, value] of Object.entries(properties)) element.style.setProperty(name, value, priority)
  return restore
}
