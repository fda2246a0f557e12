// Reference-counted objects and the pointers that own them. An object is born with a count of 1, which its creator
// holds.

#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>

/// For objects that one thread uses at a time.
class IVexRefcounted
{
public:
	void AddRef () const { m_iRefCount++; }
	void Release () const
	{
		if ( !--m_iRefCount )
			delete this;
	}
	int GetRefcount () const { return m_iRefCount; }

protected:
	IVexRefcounted () = default;
	IVexRefcounted ( const IVexRefcounted & ) {}
	IVexRefcounted & operator= ( const IVexRefcounted & ) { return *this; }
	virtual ~IVexRefcounted () = default;

private:
	mutable int32_t m_iRefCount = 1;
};

/// For objects that several threads share.
class IVexRefcountedMT
{
public:
	void AddRef () const { m_iRefCount.fetch_add ( 1, std::memory_order_relaxed ); }
	void Release () const
	{
		if ( m_iRefCount.fetch_sub ( 1, std::memory_order_acq_rel ) == 1 )
			delete this;
	}
	int64_t GetRefcount () const { return m_iRefCount.load ( std::memory_order_relaxed ); }

protected:
	IVexRefcountedMT () = default;
	IVexRefcountedMT ( const IVexRefcountedMT & ) {}
	IVexRefcountedMT & operator= ( const IVexRefcountedMT & ) { return *this; }
	virtual ~IVexRefcountedMT () = default;

private:
	mutable std::atomic<int64_t> m_iRefCount{ 1 };
};

template <typename T> void SafeAddRef ( T * pObject )
{
	if ( pObject )
		pObject->AddRef ();
}

template <typename T> void SafeRelease ( T *& pObject )
{
	if ( T * pReleased = std::exchange ( pObject, nullptr ) )
		pReleased->Release ();
}

/// Shared ownership of a reference-counted object.
template <typename T> class CVexRefcountedPtr
{
public:
	CVexRefcountedPtr () = default;
	/// Takes over the reference that the caller owned; see Share() for keeping it.
	explicit CVexRefcountedPtr ( T * pObject ) : m_pObject ( pObject ) {}
	CVexRefcountedPtr ( const CVexRefcountedPtr & rhs ) : m_pObject ( rhs.m_pObject ) { SafeAddRef ( m_pObject ); }
	CVexRefcountedPtr ( CVexRefcountedPtr && rhs ) noexcept : m_pObject ( rhs.Leak () ) {}
	~CVexRefcountedPtr () { SafeRelease ( m_pObject ); }

	/// Holds an object whose own reference the caller keeps.
	static CVexRefcountedPtr Share ( T * pObject )
	{
		SafeAddRef ( pObject );
		return CVexRefcountedPtr ( pObject );
	}

	/// Takes over the reference that the caller owned.
	CVexRefcountedPtr & operator= ( T * pObject )
	{
		SafeRelease ( m_pObject );
		m_pObject = pObject;
		return *this;
	}
	CVexRefcountedPtr & operator= ( const CVexRefcountedPtr & rhs )
	{
		if ( this != &rhs )
			*this = Share ( rhs.m_pObject );
		return *this;
	}
	CVexRefcountedPtr & operator= ( CVexRefcountedPtr && rhs ) noexcept
	{
		if ( this != &rhs )
			*this = rhs.Leak ();
		return *this;
	}

	T * Ptr () const { return m_pObject; }
	T * operator->() const { return m_pObject; }
	T & operator* () const { return *m_pObject; }
	explicit operator bool () const { return m_pObject != nullptr; }
	/// Gives the held reference to the caller.
	T * Leak () { return std::exchange ( m_pObject, nullptr ); }

private:
	T * m_pObject = nullptr;
};

/// Sole ownership of an object.
template <typename T> class CVexScopedPtr
{
public:
	explicit CVexScopedPtr ( T * pObject = nullptr ) : m_pObject ( pObject ) {}
	CVexScopedPtr ( CVexScopedPtr && rhs ) noexcept : m_pObject ( rhs.Leak () ) {}
	~CVexScopedPtr () { Reset (); }
	CVexScopedPtr & operator= ( CVexScopedPtr && rhs ) noexcept { return *this = rhs.Leak (); }
	CVexScopedPtr & operator= ( T * pObject )
	{
		if ( m_pObject != pObject )
			delete std::exchange ( m_pObject, pObject );
		return *this;
	}

	void Reset () { delete std::exchange ( m_pObject, nullptr ); }
	T * Ptr () const { return m_pObject; }
	T * operator->() const { return m_pObject; }
	T & operator* () const { return *m_pObject; }
	explicit operator bool () const { return m_pObject != nullptr; }
	T * Leak () { return std::exchange ( m_pObject, nullptr ); }

private:
	T * m_pObject;
};

/// A process-wide counter.
template <typename T> class CVexAtomic_T
{
public:
	/// Returns the value before the increment.
	T Inc () { return m_tValue.fetch_add ( 1 ); }
	T GetValue () const { return m_tValue.load (); }

private:
	std::atomic<T> m_tValue{ 0 };
};
