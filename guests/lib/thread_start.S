# The first steps of a thread, which has no stack yet.
	.globaltype	__stack_pointer, i32
	.functype	run_thread (i32) -> ()
	.globl	wasi_thread_start
	.type	wasi_thread_start,@function
wasi_thread_start:
	.functype	wasi_thread_start (i32, i32) -> ()
	local.get	1
	i32.load	0
	global.set	__stack_pointer
	local.get	1
	call	run_thread
	end_function
