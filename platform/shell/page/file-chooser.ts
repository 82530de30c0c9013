import type { ChooserOptions, FolderListing } from './functions.js'
import type { IsolatedWorld } from './isolated.ts'

/** The world of a page that lets the user choose a file. */
export interface ChooserWorld extends IsolatedWorld {
  showFolder(folder: FolderListing): void
}

/**
 * Lets the user walk through folders. It asks for the content of one as `folder` and gets it through `showFolder`. The
 * choice is reported as `answer`: paths that may be relative to the folder shown last; none when the user gave up.
 */
export function createFileChooser({ purpose, multiple, name }: ChooserOptions): void {
  const world = globalThis as unknown as ChooserWorld
  document.body.innerHTML = `
    <form class="chooser" novalidate>
      <header>
        <button type="button" id="up" aria-label="Parent folder" title="Parent folder">↑</button>
        <input id="path" aria-label="Folder" spellcheck="false" autocomplete="off">
      </header>
      <select id="entries" size="2" aria-label="Content"></select>
      <p id="problem" role="alert"></p>
      <label id="naming">Name <input id="name" spellcheck="false" autocomplete="off"></label>
      <footer><button type="button" id="cancel">Cancel</button><button id="confirm" class="default">Open</button></footer>
    </form>`
  const find = <E extends HTMLElement>(id: string) => document.getElementById(id) as E
  const path = find<HTMLInputElement>('path')
  const entries = find<HTMLSelectElement>('entries')
  const newName = find<HTMLInputElement>('name')
  const problem = find('problem')
  entries.multiple = multiple
  newName.value = name
  find('naming').hidden = purpose !== 'new-file'
  if (purpose === 'new-file') find('confirm').textContent = 'Save'
  let shown = ''

  const openFolder = (target: string) => world.tellShell('folder', target)
  const answer = (paths: string[]) => world.tellShell('answer', paths)
  const isFolder = (option: HTMLOptionElement | undefined) => option?.className === 'folder'

  /** What the user points at: a folder opens, anything else is the answer. */
  function enter(): void {
    const chosen = [...entries.selectedOptions]
    if (chosen.length === 1 && isFolder(chosen[0])) openFolder(chosen[0]!.value)
    else if (chosen.length > 0 && purpose === 'files') answer(chosen.filter((o) => !isFolder(o)).map((o) => o.value))
  }

  function confirm(): void {
    if (path.value !== shown) openFolder(path.value)
    // Until a folder has answered, there is nothing to choose.
    else if (!shown) return
    else if (purpose === 'folder') answer(entries.value ? [...entries.selectedOptions].map((o) => o.value) : ['.'])
    else if (purpose === 'files') enter()
    else if (newName.value.trim()) answer([newName.value.trim()])
  }

  world.showFolder = (folder) => {
    problem.textContent = folder.problem ?? ''
    if (folder.problem) return
    // Whoever types before the first list is there goes on.
    const isFirst = shown === ''
    shown = folder.path
    if (!isFirst || !path.value) path.value = folder.path
    const options = folder.entries.map((entry) => {
      const option = new Option(entry.isFolder ? `${entry.name}/` : entry.name, entry.name)
      option.selected = entry.name === folder.selected
      option.className = entry.isFolder ? 'folder' : 'file'
      return option
    })
    const nothing = new Option(purpose === 'folder' ? 'No folders in here' : 'No matching files in here')
    nothing.disabled = true
    entries.replaceChildren(...(options.length > 0 ? options : [nothing]))
    if (isFirst && [path, newName].includes(document.activeElement as HTMLInputElement)) return
    if (purpose !== 'new-file') return entries.focus()
    newName.focus()
    newName.setSelectionRange(0, newName.value.lastIndexOf('.'))
  }

  find('up').onclick = () => openFolder('..')
  find('cancel').onclick = () => answer([])
  entries.ondblclick = enter
  entries.onchange = () => {
    if (purpose === 'new-file' && !isFolder(entries.selectedOptions[0])) newName.value = entries.value
  }
  document.forms[0]!.onsubmit = (event) => {
    event.preventDefault()
    confirm()
  }
  entries.onkeydown = (event) => {
    if (event.key === 'Backspace') openFolder('..')
    if (event.key !== 'Enter') return
    event.preventDefault() // it would also press the default button
    if (purpose === 'folder' && entries.selectedIndex < 0) confirm()
    else enter()
  }
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') answer([])
  })
}
