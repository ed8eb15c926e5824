#pragma once

// Holds one enumerator as a number, for interfaces that pass values of any enumeration.
class KTL_ENUM_BASE {
public:
    virtual ~KTL_ENUM_BASE() = default;

    int get() const { return m_value; }
    void set(int value) { m_value = value; }

private:
    int m_value = 0;
};

template <typename ENUM>
class KTL_ENUM_TYPE : public KTL_ENUM_BASE {};
