export { addressIn } from './address-in.ts'
export { codeInLine } from './code-in-line.ts'
export {
  type Command,
  type CommandOptions,
  command,
  type HostCommand,
  hostCommand,
  type Mode,
  type Run,
} from './command.ts'
export { completeMarkdown } from './complete-markdown.ts'
export {
  type ComponentType,
  cancel,
  component,
  type Definition,
  type EventProps,
  type Fresh,
  focus,
  type Handlers,
  type Here,
  type Inputs,
  type Message,
  memo,
  type Next,
  type Request,
} from './component.tsx'
export { decodeEntities } from './decode-entities.ts'
export { derive, perItem } from './derive.ts'
export { eastAsian } from './east-asian.ts'
export { HoldValue } from './field.ts'
export { mergeHandlers } from './handlers.ts'
export { afterDraw } from './loop.ts'
export { type DrawMarkdown, drawMarkdown, type MarkdownViews, markdownViews } from './markdown.tsx'
export { type Call, type Constructors, type Shape, set, type Tagged, tagged } from './message.ts'
export { isModalOpen, registerModal } from './modal.ts'
export { type Mounted, mount } from './mount.tsx'
export { Page, type PageServices } from './page.ts'
export {
  isSafeMarkdownUrl,
  type MarkdownDocument,
  type MarkdownNode,
  parseMarkdown,
  schemeOf,
} from './parse-markdown.ts'
export { type Attached, Port, type PortType, port } from './port.tsx'
export { type Query, type QueryOptions, type QueryState, type QueryTag, query, queryTag, watch } from './query.ts'
export { focusWhenEnabled } from './return-focus.ts'
export { address, navigate, type RouteOf, routes, type Site } from './router.ts'
export { type Share, share, type Tell, tell } from './share.ts'
export {
  every,
  type Heard,
  type ListenOptions,
  once,
  onDocument,
  onWindow,
  type Subscription,
  subscription,
} from './subscription.ts'
