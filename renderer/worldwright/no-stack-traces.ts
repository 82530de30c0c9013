/**
 * The first thing that the page loads. A library looks at the stack of an error while it is being loaded, and for that the
 * browser reads the whole program a second time. Without stacks the library takes another way, which it has ready.
 */
Error.stackTraceLimit = 0
