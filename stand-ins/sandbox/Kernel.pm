package Kernel;

# The few calls of Linux that close a process and all it starts in, made from Perl because that is everywhere.
use strict;
use warnings;
use POSIX ();

my %MACHINES = (
  x86_64 => { id => 0xC000003E, mount => 165, unshare => 272, prctl => 157, link => 86, linkat => 265,
    socket => 41, sendto => 44, sendmsg => 46, sendmmsg => 307 },
  aarch64 => { id => 0xC00000B7, mount => 40, unshare => 97, prctl => 167, linkat => 37,
    socket => 198, sendto => 206, sendmsg => 211, sendmmsg => 269 },
);
my %SHARED = (io_uring_setup => 425, mount_setattr => 442, landlock_create_ruleset => 444,
  landlock_add_rule => 445, landlock_restrict_self => 446);
my $MACHINE = $MACHINES{ (POSIX::uname())[4] } or die "There is no sandbox for this kind of processor.\n";

# Copies of the arguments, as Perl lets the system write only to what isn't constant.
sub call {
  my ($name, @arguments) = @_;
  my $answer = syscall($MACHINE->{$name} // $SHARED{$name}, @arguments);
  die "$name: $!\n" if $answer < 0;
  return $answer + 0;
}

use constant { EXECUTE => 1 << 0, WRITE => 1 << 1, READ => 1 << 2, LIST => 1 << 3, MOVE => 1 << 13, TRUNCATE => 1 << 14 };
use constant CHANGE => 0x7ff2; # everything from writing to a file to moving it

sub own_mounts {
  my ($user, $group) = ($> || 65534, $) + 0 || 65534);
  my ($outside, $outside_group) = ($>, $) + 0);
  call('unshare', 0x10000000 | 0x20000);
  put('/proc/self/setgroups', 'deny');
  put('/proc/self/uid_map', "$user $outside 1");
  put('/proc/self/gid_map', "$group $outside_group 1");
  call('mount', 0, '/', 0, 0x4000 | 0x40000, 0);
}

sub put {
  my ($file, $text) = @_;
  open my $handle, '>', $file or die "$file: $!\n";
  syswrite($handle, $text) // die "$file: $!\n";
}

sub cover {
  my ($path) = @_;
  return call('mount', 'tmpfs', $path, 'tmpfs', 0, 0) if -d $path;
  call('mount', '/dev/null', $path, 0, 0x1000, 0);
}

sub bind_on_itself { call('mount', $_[0], $_[0], 0, 0x1000 | 0x4000, 0) }

sub set_read_only {
  my ($path, $read_only) = @_;
  my $change = pack 'QQQQ', $read_only ? (1, 0) : (0, 1), 0, 0;
  call('mount_setattr', -100, $path, $read_only ? 0x8000 : 0, $change, length $change);
}

# rights: path => what is allowed there and below. Everything else of the handled kinds is refused.
sub restrict {
  my (%o) = @_;
  my $network = $o{network} ? 3 : 0;
  my $scopes = ($o{network} ? 1 : 0) | ($o{signals} ? 2 : 0);
  call('prctl', 38, 1, 0, 0, 0);
  return unless $o{files} || $network || $scopes;
  # Moving between folders is refused wherever it isn't allowed by name.
  my $files = $o{files} ? $o{files} | MOVE : 0;
  my $attributes = pack 'QQQ', $files, $network, $scopes;
  my $rules = call('landlock_create_ruleset', $attributes, length $attributes, 0);
  my %rights = %{ $o{rights} };
  $rights{'/'} = ($rights{'/'} // 0) | MOVE unless $o{files} & WRITE;
  for my $path ($files ? keys %rights : ()) {
    my $handle = POSIX::open($path, 010000000 | 02000000) // next;
    my $allowed = $rights{$path} & $files & (-d $path ? ~0 : EXECUTE | WRITE | READ | TRUNCATE);
    call('landlock_add_rule', $rules, 1, pack('Ql', $allowed, $handle), 0) if $allowed;
    POSIX::close($handle);
  }
  for my $port (@{ $o{listens} }) { call('landlock_add_rule', $rules, 2, pack('QQ', 1, $port), 0) }
  for my $port (@{ $o{connects} }) { call('landlock_add_rule', $rules, 2, pack('QQ', 2, $port), 0) }
  call('landlock_restrict_self', $rules, 0);
}

# What the rules above don't reach: hard links, and every way to the network but plain TCP.
sub filter_calls {
  my (%o) = @_;
  my @program = (load(4), jump_if($MACHINE->{id}, undef, 'refused'), load(0), [0x35, 0x40000000, 'refused', undef]);
  push @program, jump_if($_, 'refused') for $o{links} ? grep { defined } @$MACHINE{qw(link linkat)} : ();
  if ($o{network}) {
    push @program, jump_if($SHARED{io_uring_setup}, 'refused'),
      jump_if($MACHINE->{socket}, 'socket'),
      (map { jump_if($MACHINE->{$_}, 'flags-last') } qw(sendto sendmmsg)),
      jump_if($MACHINE->{sendmsg}, 'flags'), [0x06, 0x7fff0000],
      'socket', load(16), ($o{unix} ? jump_if(1, 'allowed') : ()),
      jump_if(2, 'stream'), jump_if(10, 'stream', 'refused'),
      'stream', load(24), [0x54, 0xf], jump_if(1, undef, 'refused'),
      load(32), jump_if(0, 'allowed'), jump_if(6, 'allowed', 'refused'),
      # A connection that opens with its first words goes past the rules for connecting.
      'flags', load(32), [0x45, 0x20000000, 'refused', 'allowed'],
      'flags-last', load(40), [0x45, 0x20000000, 'refused', 'allowed'];
  }
  push @program, 'allowed', [0x06, 0x7fff0000], 'refused', [0x06, 0x00050001];
  my $code = assembled(@program);
  call('prctl', 22, 2, pack('Sx![P]P', length($code) / 8, $code), 0, 0);
}

sub load { return [0x20, $_[0]] }
sub jump_if { my ($value, $then, $else) = @_; return [0x15, $value, $then, $else] }

sub assembled {
  my (%places, @steps);
  for my $step (@_) { if (ref $step) { push @steps, $step } else { $places{$step} = @steps } }
  my $at = 0;
  return join '', map {
    my ($code, $value, @labels) = @$_;
    $at++;
    pack 'SCCL', $code, (map { defined $labels[$_] ? $places{ $labels[$_] } - $at : 0 } 0, 1), $value;
  } @steps;
}

1;
