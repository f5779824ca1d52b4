package Profile;

# Reads the part of macOS's profile language that the app uses, and says for every kind of operation what is
# left open: {closed, kept, denied}. A closed kind allows only what is kept; an open one all but what is denied.
use strict;
use warnings;

my %KINDS = map { $_ => 1 } qw(file-read-data file-write* file-link process-exec signal network*);
my %PLACES = map { $_ => 1 } qw(subpath literal path-literal target);

sub refuse { die "This rule can't be kept here: $_[0]\n" }

sub read_profile {
  my %kinds = map { $_ => open_kind() } keys %KINDS;
  for my $rule (expressions($_[0])) {
    my ($verb, @rest) = @$rule;
    next if $verb eq 'version' || $verb eq 'import';
    my @names;
    push @names, shift @rest while @rest && !ref $rest[0];
    for my $name (@names) {
      if ($name eq 'default') { refuse('(deny default)') if $verb ne 'allow' }
      elsif ($name =~ /^network-/ || ($name eq 'network*' && @rest)) { network_rule($kinds{'network*'}, $verb, $name, @rest) }
      elsif ($KINDS{$name}) { $kinds{$name} = after($kinds{$name}, $verb, @rest) }
      else { refuse("($verb $name)") }
    }
  }
  return %kinds;
}

sub open_kind { return { closed => 0, kept => [], denied => [] } }

# The last rule that fits an operation decides, so each one changes what those before it have said.
sub after {
  my ($kind, $verb, @filters) = @_;
  return $verb eq 'allow' ? open_kind() : { %{ open_kind() }, closed => 1 } unless @filters;
  my $filter = places(['require-any', @filters]);
  if ($verb eq 'deny') {
    return { %$kind, denied => [@{ $kind->{denied} }, @{ $filter->{places} }] } unless $filter->{not};
    refuse('a second exception to what is denied') if $kind->{closed};
    return { %$kind, closed => 1, kept => $filter->{places} };
  }
  refuse('(allow … (require-not …))') if $filter->{not};
  refuse('a place that is open inside one that is denied') if @{ $kind->{denied} };
  return { %$kind, kept => [@{ $kind->{kept} }, @{ $filter->{places} }] };
}

sub places {
  my ($name, @inner) = @{ $_[0] };
  return { not => 0, places => [[$name, $inner[0]]] } if $PLACES{$name};
  refuse("($name …)") if grep { !ref } @inner;
  my @filters = map { places($_) } @inner;
  my @all = map { @{ $_->{places} } } @filters;
  my $negated = grep { $_->{not} } @filters;
  return { not => !$negated || 0, places => \@all } if $name eq 'require-not' && @filters == 1;
  return { not => 0, places => \@all } if $name =~ /^require-(any|all)$/ && !$negated && ($1 eq 'any' || @filters == 1);
  return { not => 1, places => \@all }
    if $name =~ /^require-(any|all)$/ && $negated == @filters && ($1 eq 'all' || @filters == 1);
  refuse("($name …)");
}

# Of the network, ports of this computer can be opened again, and Unix sockets as a whole.
sub network_rule {
  my ($network, $verb, $name, $filter, @more) = @_;
  refuse("($verb $name)") if !$filter || @more;
  my ($side, $protocol, $address) = @$filter;
  if ($protocol eq 'unix-socket') { $network->{unix} = 1 if $verb eq 'allow' }
  elsif ($verb eq 'allow' && $protocol =~ /^(tcp|ip)$/ && ($address // '') =~ /^localhost:(\d+)$/) {
    push @{ $network->{ $side eq 'local' ? 'listens' : 'connects' } }, $1;
  }
  else { refuse("($verb $name ($side $protocol …))") }
}

sub expressions {
  my ($text) = @_;
  my @open = ([]);
  while ($text =~ /\G(?:\s|;[^\n]*)*(?:([()])|"((?:[^"\\]|\\.)*)"|([^\s()";]+))/gc) {
    my ($bracket, $string, $word) = ($1, $2, $3);
    if (defined $string) { push @{ $open[-1] }, unescaped($string) }
    elsif (defined $word) { push @{ $open[-1] }, $word }
    elsif ($bracket eq '(') { push @open, [] }
    else {
      my $list = pop @open;
      die "The profile has a bracket too many.\n" unless @open;
      push @{ $open[-1] }, $list;
    }
  }
  die "The profile can't be read.\n" if @open != 1 || $text !~ /\G(?:\s|;[^\n]*)*\z/;
  return @{ $open[0] };
}

sub unescaped {
  my ($string) = @_;
  my %letters = (b => "\b", f => "\f", n => "\n", r => "\r", t => "\t");
  $string =~ s/\\(?:u([0-9a-fA-F]{4})|(.))/defined $1 ? chr hex $1 : $letters{$2} \/\/ $2/ge;
  return $string;
}

1;
