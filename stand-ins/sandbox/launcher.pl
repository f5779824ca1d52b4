#!/usr/bin/perl
# Stands in on Linux for the sandbox launcher of macOS: launcher.pl -p PROFILE PROGRAM [ARGUMENT...]
# The program and all it starts are held to the profile. A rule that can't be kept here stops the program,
# except that Unix sockets are allowed or refused as a whole.
use strict;
use warnings;
use Cwd qw(getcwd realpath);
use FindBin;
use lib $FindBin::RealBin;
use Kernel;
use Profile;

my ($option, $text, @program) = @ARGV;
die "Usage: launcher.pl -p PROFILE PROGRAM [ARGUMENT...]\n" unless ($option // '') eq '-p' && @program;
my %profile = Profile::read_profile($text);
my ($reads, $writes, $starts) = @profile{qw(file-read-data file-write* process-exec)};
Profile::refuse("single places that can't be started or linked")
  if map { @{ $_->{denied} } } $starts, @profile{qw(file-link signal)};

# The Local app's PHP has these built in; Debian's, which stands in for it, has to be told.
my @BUILT_IN = qw(mysqlnd mysqli pdo pdo_mysql ctype exif fileinfo iconv tokenizer);
splice @program, 1, 0, map { ('-d', "extension=$_") } @BUILT_IN if $program[0] =~ m{/lightning-services/php-[^/]+/};

arrange_mounts();
restrict();
Kernel::filter_calls(links => $profile{'file-link'}{closed}, network => $profile{'network*'}{closed}, unix => $profile{'network*'}{unix});
exec { $program[0] } @program or die "$program[0]: $!\n";

# Nothing can be mounted after the restriction. It only knows what is allowed, so single places that are
# denied are covered, and what else must not change is mounted for reading.
sub arrange_mounts {
  my @covered = grep { -e } map { $_->[1] } @{ $reads->{denied} };
  my @fixed = map { $_->[1] } @{ $writes->{denied} };
  return unless @covered || @fixed || $writes->{closed};
  my $here = getcwd();
  Kernel::own_mounts();
  if ($writes->{closed}) {
    my @open = grep { -d } map { $_->[1] } @{ $writes->{kept} };
    Kernel::bind_on_itself($_) for @open;
    Kernel::set_read_only('/', 1);
    Kernel::set_read_only($_, 0) for @open;
  }
  my %covered = map { $_ => 1 } @covered;
  for my $path (grep { !$covered{$_} } @fixed) {
    Kernel::bind_on_itself($path);
    Kernel::set_read_only($path, 1);
  }
  Kernel::cover($_) for @covered;
  chdir $here if defined $here;
}

sub restrict {
  my %rights;
  my $allow = sub { my ($rights, @places) = @_; $rights{$_} = ($rights{$_} // 0) | $rights for @places };
  $allow->(Kernel::READ | Kernel::LIST, single_places($reads));
  $allow->(Kernel::CHANGE, single_places($writes));
  # A program is read as it starts, and so is the loader that its file names.
  my @startable = $starts->{closed} ? single_places($starts) : $program[0];
  $allow->(Kernel::READ | Kernel::EXECUTE, map { ($_, loader($_)) } @startable);
  my $network = $profile{'network*'};
  Kernel::restrict(
    files => ($reads->{closed} ? Kernel::READ | Kernel::LIST : 0)
      | ($writes->{closed} ? Kernel::CHANGE : 0)
      | ($starts->{closed} ? Kernel::EXECUTE : 0),
    rights => \%rights,
    signals => $profile{signal}{closed},
    network => $network->{closed},
    listens => $network->{listens},
    connects => $network->{connects},
  );
}

# A right counts for everything below a folder, so a folder that is named alone gets none.
sub single_places { return map { $_->[1] } grep { $_->[0] eq 'subpath' || !-d $_->[1] } @{ $_[0]{kept} } }

sub loader {
  open my $file, '<:raw', $_[0] or return;
  read $file, my $head, 4096;
  return unless length $head > 64 && $head =~ /^\x7fELF\x02/;
  my ($start, $size, $count) = (unpack('x32 Q', $head), unpack('x54 S S', $head));
  for my $entry (map { substr $head, $start + $_ * $size, $size } 0 .. $count - 1) {
    my ($type, undef, $offset, undef, undef, $length) = unpack 'L L Q Q Q Q', $entry;
    return substr $head, $offset, $length - 1 if $type == 3;
  }
  return;
}
