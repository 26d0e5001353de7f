/*
 * Pins down how value types such as VlanId, IntfId and IpGenPrefix look as text and as bytes on a
 * log, what input they refuse and what they hash to. parsed() and received() build a value from
 * text or bytes, and expectForms() uses both to check that each form leads back to the same value.
 * expectError() compares the exact message of a refusal. Expected texts, bytes and hashes are
 * literals, so a change of format shows up as a failure.
 */
#include <gtest/gtest.h>

#include <random>
#include <sstream>
#include <string>

#include "Arp/ArpEntry.h"
#include "Bridging/VlanId.h"
#include "Bridging/VlanIdOrNone.h"
#include "Corvel/IntfId.h"
#include "Corvel/IpGenAddrWithMask.h"
#include "Corvel/IpGenPrefix.h"
#include "Interface/EthPortId.h"
#include "Kiv/allocate.h"
#include "L3/VrfName.h"
#include "Vxlan/AllowLearnMode.h"
#include "Vxlan/Vni.h"
#include "Vxlan/VniOrNone.h"
#include "VxlanController/BfdPeerStatusV2.h"
#include "VxlanController/PortVlanPairV2.h"

namespace {

using Arp::ArpEntry;
using Bridging::VlanId;
using Bridging::VlanIdOrNone;
using Corvel::AddressFamily;
using Corvel::EthAddr;
using Corvel::IntfId;
using Corvel::Ip6Addr;
using Corvel::IpAddr;
using Corvel::IpGenAddr;
using Corvel::IpGenAddrWithMask;
using Corvel::IpGenPrefix;
using Kiv::Ptr;
using Kiv::RangeException;
using Kiv::rhash2;
using Kiv::String;
using Kiv::NboAttrLog::In;
using Kiv::NboAttrLog::Out;
using L3::VrfName;
using Vxlan::AllowLearnMode;
using Vxlan::Vni;
using Vxlan::VniOrNone;
using VxlanController::BfdPeerStatusV2;
using VxlanController::PortVlanPairV2;

// T can't be deduced, so callers name it. The null pointer carries no value: it only selects the
// sequenceToValue overload. After success the cursor stands behind the text that was read.
template <class T>
T parsed(String::IteratorConst& cursor, const String::IteratorConst& end) {
  return sequenceToValue(cursor, end, static_cast<T*>(nullptr));
}

// The number of an enumeration is taken as a U32 and cast, with no check that an enumerator has
// it. Other types read themselves from the log and throw if they refuse the bytes.
template <class T>
T received(std::string_view bytes) {
  const auto in = Kiv::allocate<In>();
  in->append(bytes);
  if constexpr (std::is_enum_v<T>)
    return static_cast<T>(in->nextU32());
  else
    return T(in.get(), Kiv::StreamBogon());
}

/// The text among other values, the bytes on the log, and back; the log cut off at every byte.
template <class T>
void expectForms(const T& value, const char* text, std::string_view bytes) {
  SCOPED_TRACE(text);
  EXPECT_EQ(valueToStrep(value), text);
  // The tail shows that parsing stops where the value ends, as it must inside a list.
  const String whole = text + String(", …");
  String::IteratorConst cursor = whole.begin();
  EXPECT_EQ(parsed<T>(cursor, whole.end()), value);
  EXPECT_EQ(cursor.viewTo(whole.end()), ", …");

  const auto out = Kiv::allocate<Out>();
  out << value;
  EXPECT_EQ(std::string_view(out->unsent().data(), out->unsent().size()), bytes);
  EXPECT_EQ(received<T>(bytes), value);
  // Each proper prefix must throw, the empty one included: for the two bytes of a VlanId, arrived
  // is 0 and then 1.
  for (std::size_t arrived = 0; arrived < bytes.size(); ++arrived)
    EXPECT_THROW(received<T>(bytes.substr(0, arrived)), RangeException) << arrived;
}

TEST(ValuesTest, GoToTextAndLogAndBack) {
  using namespace std::literals;
  // A std::string keeps its length across zero bytes. For the same reason, literals below that
  // contain zeros end in sv or s; without it they would end at the first zero.
  const auto zeros = [](std::size_t n) { return std::string(n, '\0'); };

  expectForms(VlanId(), "1", "\0\1"sv);
  expectForms(VlanId(4094), "4094", "\x0f\xfe");
  expectForms(VlanIdOrNone(), "0", "\0\0"sv);
  expectForms(Vni(), "0", "\0\0\0\0"sv);
  expectForms(Vni(16777215), "16777215", "\0\xff\xff\xff"sv);
  // The default is 16777216, or 0x01000000, one more than the greatest Vni, so it can't be
  // mistaken for one.
  expectForms(VniOrNone(), "16777216", "\1\0\0\0"sv);
  expectForms(VrfName(), "''", zeros(4));
  expectForms(VrfName("it's"), "'it\\'s'", "\0\0\0\4it's"sv);
  expectForms(AllowLearnMode(), "'any'", zeros(4));
  expectForms(AllowLearnMode(7), "7", "\0\0\0\7"sv);
  expectForms(AddressFamily::ipv6, "'ipv6'", "\0\0\0\2"sv);

  expectForms(IntfId(), "''", zeros(8));
  expectForms(IntfId("Ethernet3/1"), "'Ethernet3/1'", "\x62\xd0\x60\0\0\0\0\0"sv);
  expectForms(EthAddr(), "'00:00:00:00:00:00'", zeros(6));
  expectForms(EthAddr("02:00:5E:0a:0b:0c"), "'02:00:5e:0a:0b:0c'", "\2\0\x5e\xa\xb\xc"sv);
  expectForms(IpAddr(), "'0.0.0.0'", zeros(4));
  expectForms(IpAddr(0x0a000102), "'10.0.1.2'", "\xa\0\1\2"sv);
  expectForms(Ip6Addr("FE80:0::1"), "'fe80::1'", "\xfe\x80" + zeros(13) + "\1");
  expectForms(IpGenAddr(), "''", zeros(20));
  // The family takes four bytes, 1 for IPv4 and 2 for IPv6, and the address sixteen. An IPv4
  // address fills the first four of these and leaves twelve zeros.
  expectForms(IpGenAddr("10.0.1.2"), "'10.0.1.2'", "\0\0\0\1\xa\0\1\2"s + zeros(12));
  expectForms(IpGenAddr("::1"), "'::1'", "\0\0\0\2"s + zeros(15) + "\1");
  expectForms(IpGenAddrWithMask(), "''", zeros(24));
  expectForms(IpGenAddrWithMask("10.0.1.2/9"), "'10.0.1.2/9'",
              "\0\0\0\1\xa\0\1\2"s + zeros(15) + "\x9");
  expectForms(IpGenPrefix(), "''", zeros(24));
  // A prefix drops the bits behind its mask, unlike the address with mask above: nine bits of
  // 10.255 remain, so 255 becomes 128, in the text and in the bytes.
  expectForms(IpGenPrefix("10.255.1.2/9"), "'10.128.0.0/9'",
              "\0\0\0\1\xa\x80"s + zeros(17) + "\x9");
  expectForms(IpGenPrefix("ff:ff:ff:ff:ff::/127"), "'ff:ff:ff:ff:ff::/127'",
              "\0\0\0\2\0\xff\0\xff\0\xff\0\xff\0\xff"s + zeros(9) + "\x7f");

  expectForms(ArpEntry(),
              "Value('Arp::ArpEntry', ** {'ipAddr': '0.0.0.0', 'ethAddr': '00:00:00:00:00:00', "
              "'isLearned': True, 'isStale': False})",
              zeros(10) + "\1\0"s);
  expectForms(BfdPeerStatusV2(),
              "Value('VxlanController::BfdPeerStatusV2', ** {'vtepIp': '0.0.0.0', "
              "'localDetectMultiplier': 3, 'remoteDetectMultiplier': 3, 'diagnostic': ''})",
              "\0\0\0\0\0\0\0\3\0\0\0\3\0\0\0\0"sv);
  // The literal is split after \x9, the length of the name, because the hex escape would otherwise
  // take the E of Ethernet1 as another digit.
  expectForms(PortVlanPairV2("Ethernet1", 5),
              "Value('VxlanController::PortVlanPairV2', ** {'portName': 'Ethernet1', 'vlanId': 5})",
              "\0\0\0\x9"
              "Ethernet1\0\5"sv);
}

// As <Kiv/text.h> promises.
TEST(ValuesTest, HaveTheirTextInTheirOwnNamespace) {
  EXPECT_EQ(Bridging::valueToStrep(VlanId(7)), "7");
  EXPECT_EQ(Interface::valueToStrep(Interface::EthPortId(7)), "7");
  EXPECT_EQ(L3::valueToStrep(VrfName("red")), "'red'");
  EXPECT_EQ(Vxlan::valueToStrep(Vni(7)), "7");
  const String text("7");
  String::IteratorConst cursor = text.begin();
  EXPECT_EQ(Bridging::sequenceToValue(cursor, text.end(), static_cast<VlanId*>(nullptr)), 7);
}

// Fails if read() returns, and compares the whole message if it throws a RangeException. Other
// exceptions aren't caught here.
template <class Read>
void expectError(Read read, std::string_view error) {
  try {
    read();
    ADD_FAILURE() << "no error: " << error;
  } catch (const RangeException& raised) {
    EXPECT_EQ(std::string_view(raised.what()), error);
  }
}

TEST(ValuesTest, RefuseTextAndStayThere) {
  using Parse = void (*)(String::IteratorConst&, const String::IteratorConst&);
  // Turns a type into a plain function pointer, so that one table can hold cases for many types.
  // The argument serves only to deduce T. The inner lambda must capture nothing, or it wouldn't
  // convert to Parse.
  const auto as = []<class T>(T) -> Parse {
    return [](String::IteratorConst& cursor, const String::IteratorConst& end) {
      parsed<T>(cursor, end);
    };
  };
  // 101 characters between the quotes. The table keeps a pointer into this string, which therefore
  // must outlive it.
  const std::string longName = "'" + std::string(101, 'x') + "'";
  // Some numbers are chosen to look valid when cut short: 65537 in sixteen bits would be 1, so the
  // range must be checked before narrowing.
  struct {
    Parse parse;
    const char* text;
    // Compared with what() as a C string, so a message that quotes a zero byte ends there. That is
    // why the cases with \x00 expect no closing quote.
    const char* error;
  } const cases[] = {
      {as(VlanId()), "0", "VlanId::value < 1 or > 4094 not allowed"},
      {as(VlanId()), "65537", "VlanId::value < 1 or > 4094 not allowed"},
      {as(VlanId()), "one", "expected a number, found \"one\""},
      {as(VlanIdOrNone()), "4095", "VlanIdOrNone::value > 4094 not allowed"},
      {as(Vni()), "16777216", "Vni::value < Vni::min or > Vni::max not allowed"},
      {as(VniOrNone()), "16777217", "VniOrNone::value < 0 or > 16777216 not allowed"},
      {as(VrfName()), longName.c_str(), "VrfName::bytes > VrfName::maxLength not allowed"},
      {as(IpAddr()), "10.0.0.1", "expected a text in single quotes, found \"10.0.0.1\""},
      {as(IpAddr()), "'10.0.0.256'", "expected an IPv4 address, found \"10.0.0.256\""},
      {as(Ip6Addr()), "'::1\\x00'", "expected an IPv6 address, found \"::1"},
      {as(EthAddr()), "'00:00:00:00:00:0'", "expected a MAC address, found \"00:00:00:00:00:0\""},
      {as(EthAddr()), "'00:00:00:00:00-00'", "expected a MAC address, found \"00:00:00:00:00-00\""},
      {as(IpGenPrefix()), "'10.0.0.0'", "expected /, found \"\""},
      {as(IpGenPrefix()), "'10.0.0.0/8.'", "expected the end of the text, found \".\""},
      {as(IpGenPrefix()), "'10.0.0.0/33'",
       "IpGenPrefixBase::maskLength > 32 for IPv4 or > 128 not allowed"},
      {as(AllowLearnMode()), "'all'", "Vxlan::AllowLearnMode: no enumerator is called \"all\""},
      {as(AllowLearnMode()), "'any\\x00'", "Vxlan::AllowLearnMode: no enumerator is called \"any"},
      {as(PortVlanPairV2()),
       "Value('VxlanController::PortVlanPairV2', ** {'portName': '', 'vlanId': 4095})",
       "vlanId: VlanIdOrNone::value > 4094 not allowed"},
  };
  for (const auto& [parse, text, error] : cases) {
    const String whole(text);
    String::IteratorConst cursor = whole.begin();
    expectError([&, read = parse] { read(cursor, whole.end()); }, error);
    // A refusal puts the cursor back even if much was read, as in the last case, where the second
    // member is at fault.
    EXPECT_EQ(cursor, whole.begin()) << text;
  }
}

TEST(ValuesTest, RefuseBytesOutOfRange) {
  using namespace std::literals;
  const auto zeros = [](std::size_t n) { return std::string(n, '\0'); };
  const char* const vlanError = "VlanId::value < 1 or > 4094 not allowed";
  const char* const addressError = "IpGenAddr: no address of this family has these octets";
  const char* const maskError = "IpGenPrefixBase::maskLength > 32 for IPv4 or > 128 not allowed";

  expectError([] { received<VlanId>("\0\0"sv); }, vlanError);
  expectError([] { received<VlanId>("\x0f\xff"); }, vlanError);
  expectError([] { received<Vni>("\1\0\0\0"sv); }, Vni::rangeError);
  expectError([] { received<VniOrNone>("\1\0\0\1"sv); }, VniOrNone::rangeError);
  expectError([] { received<VrfName>("\0\0\0\x65"s + std::string(101, 'x')); },
              "VrfName::bytes > VrfName::maxLength not allowed");
  // Besides an unknown family, octets that the family doesn't use are refused: the last one set
  // without a family, or for IPv4, which uses the first four.
  expectError([&] { received<IpGenAddr>("\0\0\0\3"s + zeros(16)); }, addressError);
  expectError([&] { received<IpGenAddr>(zeros(19) + "\1"); }, addressError);
  expectError([&] { received<IpGenAddr>("\0\0\0\1"s + zeros(15) + "\1"); }, addressError);
  // 33 bits for IPv4, 129 for IPv6, and one bit without a family are each just one too many.
  expectError([&] { received<IpGenAddrWithMask>("\0\0\0\1"s + zeros(19) + "\x21"); }, maskError);
  expectError([&] { received<IpGenPrefix>("\0\0\0\2"s + zeros(19) + "\x81"); }, maskError);
  expectError([&] { received<IpGenPrefix>(zeros(23) + "\1"); }, maskError);
}

// By kind, then by numbers.
TEST(IntfIdTest, HoldsNamesInOrder) {
  // Numbers count as numbers, so Ethernet1/2 comes before Ethernet1/10, which an order by
  // characters would reverse.
  const char* const ascending[] = {
      "",
      "Ethernet",
      "Ethernet0",
      "Ethernet1",
      "Ethernet1.4094",
      "Ethernet1/1",
      "Ethernet1/2",
      "Ethernet1/10",
      "Ethernet2",
      "Ethernet18/36/8.4094",
      "Loopback0",
      "Management1/1",
      "Port-Channel9",
      "Port-Channel10",
      "Port-Channel999999.4094",
      "Tunnel255",
      "Vlan4094",
      "Vxlan1",
      "bond0.100",
      "eth0",
      "lo",
  };
  IntfId last;
  for (const char* name : ascending) {
    const IntfId intfId{String(name)};
    EXPECT_EQ(String(intfId), name);
    // Equality is allowed because the first name is empty, like the default that last begins with.
    EXPECT_LE(last, intfId) << name;
    last = intfId;
  }
}

TEST(IntfIdTest, RefusesNamesThatDontFit) {
  // The three long numbers are 2^20+1, 2^32+1 and 2^64+1: cut to 20, 32 or 64 bits, they would
  // pass as 1.
  for (const char* name : {"Ethernet 1", "\xe4", "Recirculation1", "Ethernet1/2/3/4/5/6/7/8",
                           "Vxlan1048577", "Ethernet4294967297", "Ethernet18446744073709551617"})
    expectError(
        [&] { IntfId{String(name)}; },
        "expected an interface name that fits into 8 bytes, found \"" + std::string(name) + "\"");
  EXPECT_THROW(IntfId{String(std::string_view("lo\0", 3))}, RangeException);
  EXPECT_THROW(IntfId{String(std::string(1 << 20, 'x'))}, RangeException);
}

// Bytes that arrive are refused, and counted, unless they are those of a name.
TEST(IntfIdTest, RefusesBytesOfNoName) {
  std::mt19937_64 random(1);
  std::uint32_t refused = 0, accepted = 0;
  // The count belongs to the class, and other tests may have raised it, so the difference is
  // compared.
  const std::uint32_t before = IntfId::refusedCount();
  for (int i = 0; i < 20'000; ++i) {
    const auto out = Kiv::allocate<Out>();
    // The shift comes before the &, so the mask clears up to 63 low bits. Names such as
    // Ethernet3/1 end in zero bytes, which plain random numbers rarely do.
    out << (random() & ~std::uint64_t{0} << random() % 64);
    const std::string_view bytes(out->unsent().data(), out->unsent().size());
    try {
      const auto intfId = received<IntfId>(bytes);
      EXPECT_EQ(IntfId(String(intfId)), intfId);
      ++accepted;
    } catch (const RangeException&) {
      ++refused;
    }
  }
  EXPECT_EQ(IntfId::refusedCount() - before, refused);
  EXPECT_GT(refused, 1000u);
  EXPECT_GT(accepted, 1000u);
}

// Processes of any word size and byte order must walk their collections in the same order.
TEST(ValuesTest, HashAlikeInEveryProcess) {
  EXPECT_EQ(Vni(5).hash(), 5u);
  // The bits of the hash in reverse: 5 is 101 in binary, which moves to the top as 0xa0000000.
  EXPECT_EQ(rhash2(Vni(5)), 0xa0000000);
  EXPECT_EQ(rhash2(VniOrNone()), 0x00000080u);
  EXPECT_EQ(VrfName("default").hash(), 0x77810e2au);
  EXPECT_EQ(IpGenPrefix("10.0.0.0/8").hash(), 0xc13c560a);
  // This is 0xc13c560a with its bits reversed, so an address with mask hashes like the prefix of
  // equal content.
  EXPECT_EQ(rhash2(IpGenAddrWithMask("10.0.0.0/8")), 0x506a3c83u);
  EXPECT_EQ(IpGenPrefix().hash(), 0u);
  EXPECT_EQ(PortVlanPairV2().hash(), 0u);
  EXPECT_EQ(IpGenAddr().hash(), IpGenAddr("0.0.0.0").hash());
  EXPECT_NE(IpGenAddr(), IpGenAddr("0.0.0.0"));

  EXPECT_EQ(rhash2(VlanId(5)), 0x1715609fu);
  EXPECT_EQ(rhash2(IpAddr("10.0.0.1")), 0xdd306292u);
  EXPECT_EQ(rhash2(IntfId("Vxlan1")), 0x1c2262d4u);
  EXPECT_EQ(rhash2(EthAddr("02:00:5e:0a:0b:0c")), 0x8f4e1cfau);
  EXPECT_EQ(rhash2(IpGenAddr("2001:db8::1")), 0x85864921u);
  EXPECT_EQ(IpGenPrefix("2001:db8::/32").hash(), 0xcbbefccfu);
  EXPECT_EQ(PortVlanPairV2("Ethernet1", 5).hash(), 0xe30e1ba7u);
}

}  // namespace
