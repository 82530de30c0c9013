// The local model server brings its own kernels. Its callers only check that this file is here.
