/**
 * Simulates a home network with a real router program, and a computer on the internet. This process and the processes
 * that it starts then run on a computer in the home network.
 */
import type { ChildProcess } from 'node:child_process';
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { endProgram, printedLine, startProgram } from '../programs.js';

export interface HomeNetwork {
  /** Runs a program on the router and returns its output. */
  onRouter(command: string, ...args: string[]): Promise<string>;
  /** Runs a program on the computer on the internet and returns its output. */
  onInternet(command: string, ...args: string[]): Promise<string>;
  /** The command prefix that runs a program on the computer on the internet. */
  readonly enterInternet: readonly string[];
  /** Returns the firewall rules that the router has added for port forwards and pinholes. */
  openPorts(): Promise<string[]>;
  /** Restarts the router with these protocols. It forgets all forwards and pinholes. */
  restartRouter(protocols?: RouterProtocols): Promise<void>;
  /** Makes the router ignore requests. It still forwards packets. */
  pauseRouter(): void;
  resumeRouter(): void;
  close(): Promise<void>;
}

export interface RouterProtocols {
  /** PCP and NAT-PMP, which can only be switched together. */
  pcp?: boolean;
  upnp?: boolean;
}

export const HOME_IP = '192.168.77.10';
export const HOME_IPV6 = '2a00:1:2:3::10';
export const ROUTER_IP = '192.168.77.1';
export const ROUTER_IPV6 = '2a00:1:2:3::1';
/** The router's address on the internet. It must not be from a range for documentation, or no port can be forwarded. */
export const PUBLIC_IP = '5.5.5.5';

/** The router program and `nft` are in /usr/sbin, which is not in every PATH. */
const ENV = { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` };

/** The firewall of the router. The router program adds its rules to the last three chains. */
const FIREWALL = `
  flush ruleset
  table inet miniupnpd {
    chain forward {
      type filter hook forward priority 0;
      ct state established,related accept
      iifname "lan0" accept
      jump miniupnpd
      reject
    }
    chain prerouting { type nat hook prerouting priority -100; jump prerouting_miniupnpd; }
    chain postrouting {
      type nat hook postrouting priority 100;
      jump postrouting_miniupnpd
      oifname "wan0" ip version 4 masquerade
    }
    chain miniupnpd { }
    chain prerouting_miniupnpd { }
    chain postrouting_miniupnpd { }
  }`;

/**
 * Creates the home network in the network namespace of this process, which must be a separate one, as test files have.
 * `close` removes it.
 */
export async function startHomeNetwork(protocols?: RouterProtocols): Promise<HomeNetwork> {
  if (Object.keys(networkInterfaces()).some((name) => name !== 'lo'))
    throw new Error('the home network would replace the one that this computer uses');
  const dir = mkdtempSync(join(tmpdir(), 'router-'));
  const [router, internet] = await Promise.all([startNetwork(), startNetwork()]);
  const onRouter = (...command: string[]) => run(...enter(router), ...command);
  const onInternet = (...command: string[]) => run(...enter(internet), ...command);

  const routerScript = `
    ip link add wan0 type veth peer name eth0 netns ${internet.pid}
    echo 1 >/proc/sys/net/ipv4/ip_forward
    echo 1 >/proc/sys/net/ipv6/conf/all/forwarding
    ${interfaceUp('lan0', ROUTER_IP, ROUTER_IPV6)}
    ${interfaceUp('wan0', PUBLIC_IP, '2a00:9::5')}`;
  const internetScript = `
    ${interfaceUp('eth0', '5.5.5.9', '2a00:9::9')}
    ip route add default via 2a00:9::5`;
  const homeScript = `
    ${interfaceUp('eth0', HOME_IP, HOME_IPV6)}
    ip route add default via ${ROUTER_IP}
    ip route add default via ${ROUTER_IPV6}`;
  await run('ip', 'link', 'add', 'eth0', 'type', 'veth', 'peer', 'name', 'lan0', 'netns', `${router.pid}`);
  await onRouter('sh', '-ec', routerScript);
  await onInternet('sh', '-ec', internetScript);
  await run('sh', '-ec', homeScript);

  let daemon: ChildProcess | undefined;
  const home: HomeNetwork = {
    onRouter,
    onInternet,
    enterInternet: enter(internet),
    async openPorts() {
      const rules = await Promise.all(
        ['miniupnpd', 'prerouting_miniupnpd'].map((chain) =>
          onRouter('nft', 'list', 'chain', 'inet', 'miniupnpd', chain),
        ),
      );
      return rules.flatMap((text) => text.match(/(?<=^\t\t).+/gm) ?? []);
    },
    async restartRouter({ pcp = true, upnp = true } = {}) {
      if (daemon) await endProgram(daemon);
      const [firewall, settings] = [join(dir, 'firewall'), join(dir, 'settings')];
      writeFileSync(firewall, FIREWALL);
      await onRouter('nft', '-f', firewall);
      writeFileSync(settings, daemonSettings(pcp, upnp));
      daemon = start(...enter(router), 'miniupnpd', '-d', '-f', settings, '-P', join(dir, 'pid'));
      await printedLine(daemon, daemon.stderr, pcp ? 'Listening for NAT-PMP' : 'HTTP listening');
    },
    pauseRouter: () => void daemon?.kill('SIGSTOP'),
    resumeRouter: () => void daemon?.kill('SIGCONT'),
    async close() {
      await run('ip', 'link', 'del', 'eth0');
      await Promise.all([daemon, router, internet].map((child) => child && endProgram(child)));
      rmSync(dir, { recursive: true, force: true });
    },
  };
  await home.restartRouter(protocols);
  while (!networkInterfaces().eth0) await sleep(10); // a new interface is listed after a moment
  return home;
}

function daemonSettings(pcp: boolean, upnp: boolean): string {
  return `
    ext_ifname=wan0
    listening_ip=lan0
    enable_natpmp=${pcp ? 'yes' : 'no'}
    enable_upnp=${upnp ? 'yes' : 'no'}
    secure_mode=yes
    min_lifetime=1
    upnp_table_name=miniupnpd
    upnp_nat_table_name=miniupnpd
    uuid=e3af8af9-edd6-42ba-814c-f9cd7a8a8bd9
    allow 1024-65535 192.168.77.0/24 1024-65535`.replace(/^ +/gm, '');
}

function interfaceUp(name: string, ip: string, ipv6: string): string {
  return `ip address add ${ip}/24 dev ${name} && ip address add ${ipv6}/64 dev ${name} nodad && ip link set ${name} up`;
}

/** Creates another network namespace. It exists as long as the returned process. */
async function startNetwork(): Promise<ChildProcess> {
  const holder = start('unshare', '-n', 'sh', '-ec', 'ip link set lo up; echo ready; exec sleep infinity');
  await printedLine(holder, holder.stdout);
  return holder;
}

/** Returns the command prefix that runs a program in the network namespace of the process. */
function enter({ pid }: ChildProcess): string[] {
  return ['nsenter', '-t', `${pid}`, '-n'];
}

function start(...command: string[]): ChildProcess {
  return startProgram(command, { env: ENV });
}

async function run(...[command = '', ...args]: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)(command, args, { env: ENV });
  return stdout;
}
