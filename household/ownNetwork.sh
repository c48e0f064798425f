#!/bin/sh
# Runs a command inside the network that `unshare` has just made for it: loopback on, the simulated provider's names known.
ip link set lo up || exit 1
mount --bind "$(dirname "$0")/provider/hosts" /etc/hosts
exec "$@"
