import type { Attrs, Node, NodeSpec } from 'prosemirror-model'
import type { InlineChipSpec } from '../handle.ts'
import { isForeignChipElement } from '../paste/pasted-html.ts'

/** Chips stand in the text for something that the agent is to know of. To the agent, each is a piece of text. */

type ChipNodeKind = InlineChipSpec['nodeKind']

interface ChipKind {
  /** What the style sheet calls it. */
  readonly name: string
  /** The attributes with their defaults; all but `chip` are texts. */
  readonly attrs: Readonly<Record<string, string | null>>
  readonly text: (attrs: Attrs) => string
  readonly tooltip?: (attrs: Attrs) => string
  /** Attributes of the node from a chip outside the document; those left out keep their defaults. */
  readonly fromSpec: (spec: InlineChipSpec) => Attrs
  /** Its element is told from others by this attribute, */
  readonly marker: readonly [attribute: string, value: string]
  /** and has the node's attributes under these names in its `dataset`. */
  readonly data: Readonly<Record<string, string>>
  /** Without these there is no chip. */
  readonly required: readonly string[]
  /** What an element means that leaves them out. */
  readonly absent?: (found: Attrs) => Attrs
}

const kinds: Readonly<Record<ChipNodeKind, ChipKind>> = {
  mentionChip: {
    name: 'mention',
    attrs: { id: '', label: '', chipKind: 'file', refId: '', detail: '', renderedText: '', chip: null },
    text: ({ label, renderedText }) => renderedText || mentionText(label),
    tooltip: ({ detail }) => detail,
    fromSpec: ({ id, label, chipKind, refId, detail, renderedText, chip }) => ({
      id,
      label,
      chipKind,
      refId,
      detail,
      renderedText,
      chip,
    }),
    marker: ['data-type', 'at-mention'],
    data: { id: 'id', label: 'label', chipKind: 'chipKind', refId: 'refId' },
    required: ['id', 'label'],
  },
  skillChip: {
    name: 'skill',
    attrs: { id: '', skillId: '', skillDisplayName: '', description: '', skillArgumentHint: '' },
    text: ({ skillId, skillDisplayName }) => `/${bareCommand(skillId || skillDisplayName)}`,
    tooltip: ({ description }) => description,
    fromSpec: ({ id, label, refId, detail, argumentHint }) => ({
      id,
      skillId: refId ?? bareCommand(label),
      skillDisplayName: bareCommand(label),
      description: detail,
      skillArgumentHint: argumentHint,
    }),
    marker: ['data-skill-chip', 'true'],
    data: { id: 'id', skillId: 'skillId', skillDisplayName: 'skillName' },
    required: ['skillId'],
  },
  toolChip: {
    name: 'tool',
    attrs: { id: '', toolName: '', toolDisplayName: '', connectorName: '' },
    text: ({ toolDisplayName, connectorName }) => (connectorName && `${connectorName}: `) + toolDisplayName,
    fromSpec: ({ id, label, refId, connectorName }) => ({
      id,
      toolName: refId ?? label,
      toolDisplayName: label,
      connectorName,
    }),
    marker: ['data-vx-tool-chip', 'true'],
    data: { id: 'id', toolName: 'toolName', toolDisplayName: 'toolDisplay', connectorName: 'connectorName' },
    required: ['toolName'],
    absent: ({ toolName }) => ({ id: `tool:${toolName}`, toolDisplayName: toolName }),
  },
  contextChip: {
    name: 'context',
    attrs: { id: '', chipKind: 'url', label: '', refId: '', detail: '' },
    text: ({ label }) => mentionText(label),
    tooltip: ({ detail }) => detail,
    fromSpec: ({ id, label, chipKind, refId, detail }) => ({ id, label, chipKind, refId, detail }),
    marker: ['data-vx-context-chip', 'true'],
    data: { id: 'id', chipKind: 'chipKind', label: 'label', refId: 'refId' },
    required: ['id', 'label'],
  },
}

const mentionText = (label: string) => (/^[@#]/.test(label) ? label : `@${label}`)
const bareCommand = (name: string) => name.replace(/^\/+/, '')

/** The kinds of chips, for the schema. */
export const chipNodes = Object.fromEntries(
  Object.entries(kinds).map(([type, kind]) => [type, nodeSpecOf(kind)]),
) as Record<ChipNodeKind, NodeSpec>

function nodeSpecOf({ absent, attrs, data, marker, required }: ChipKind): NodeSpec {
  const read = (element: HTMLElement) => {
    if (isForeignChipElement(element)) return false
    const told = Object.entries(data).map(([attr, name]) => [attr, element.dataset[name]?.trim()])
    const found: Attrs = Object.fromEntries(told.filter(([, value]) => value !== undefined))
    return required.every((attr) => found[attr]) && { ...absent?.(found), ...found }
  }
  return {
    group: 'inline',
    inline: true,
    atom: true,
    selectable: true,
    attrs: Object.fromEntries(Object.entries(attrs).map(([name, value]) => [name, { default: value }])),
    parseDOM: [{ tag: `span[${marker[0]}="${marker[1]}"]`, getAttrs: read }],
    toDOM: (node) => ['span', chipElementAttrs(node), chipTextForm(node)],
  }
}

const kindOf = ({ type }: Node): ChipKind | undefined =>
  Object.hasOwn(kinds, type.name) ? kinds[type.name as ChipNodeKind] : undefined

export const isInlineChipNode = (node: Node): boolean => kindOf(node) !== undefined

/** What a chip says in the prompt; of any other node, its text. */
export const chipTextForm = (node: Node): string => kindOf(node)?.text(node.attrs) ?? node.textContent

export function chipElementAttrs(node: Node): Record<string, string> {
  const { name, marker, data, tooltip } = kindOf(node)!
  const title = tooltip?.(node.attrs)
  return {
    class: `vx-inline-chip vx-inline-chip--${name}`,
    [marker[0]]: marker[1],
    'data-atom': 'true',
    'data-vx-chip': name,
    ...Object.fromEntries(Object.entries(data).map(([attr, key]) => [dataAttribute(key), node.attrs[attr]])),
    dir: 'auto',
    contenteditable: 'false',
    ...(title && { title }),
  }
}

const dataAttribute = (name: string) => `data-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`

export const chipAttrsFromSpec = (spec: InlineChipSpec): Attrs => kinds[spec.nodeKind].fromSpec(spec)
