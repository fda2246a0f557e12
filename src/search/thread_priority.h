// For searches that may take longer, so that others don't.

#pragma once

/// Runs the thread only when others leave time for it.
class ScopedThreadPriority_c
{
public:
	explicit ScopedThreadPriority_c ( bool bLowPriority );
	~ScopedThreadPriority_c ();
	ScopedThreadPriority_c ( const ScopedThreadPriority_c & ) = delete;
	ScopedThreadPriority_c & operator= ( const ScopedThreadPriority_c & ) = delete;

private:
	bool m_bRestore = false;
};
