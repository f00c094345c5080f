/** Loaded first by every Node under Wine: goes around what Wine lacks, and fetches the browser from Linux. */
const children = require('node:child_process');
const { EventEmitter } = require('node:events');
const module_ = require('node:module');
const net = require('node:net');

// Wine fails connections that ask for it.
net.Socket.prototype.setKeepAlive = function () {
  return this;
};

/** The last byte from a browser that has ended in good order. */
const IN_ORDER = 1;

/** On a busy computer Wine seldom, and for no reason that it names, starts no program. */
const tryTwice =
  start =>
  (...given) => {
    try {
      return start(...given);
    } catch (error) {
      if (error.code !== 'UNKNOWN') throw error;
      return start(...given);
    }
  };

const spawn = tryTwice(children.spawn);
children.fork = tryTwice(children.fork);
children.spawn = (program, args, options) =>
  Array.isArray(args) && args.includes('--remote-debugging-pipe')
    ? borrowBrowser(args)
    : spawn(program, args, options);
module_.syncBuiltinESMExports();

/** Looks to the client like the process of a browser. */
function borrowBrowser(args) {
  const pipe = net.connect(Number(process.env.VELMORA_LENT_BROWSER), '127.0.0.1');
  pipe.on('error', () => {}).write(`${JSON.stringify(args)}\n`);
  const browser = Object.assign(new EventEmitter(), {
    pid: 4,
    exitCode: null,
    signalCode: null,
    stdio: [null, null, null, pipe, pipe],
    kill: () => pipe.destroy(),
  });
  let lastByte = 0;
  pipe.on('data', data => {
    lastByte = data.at(-1);
  });
  pipe.once('close', () => {
    browser.exitCode = lastByte === IN_ORDER ? 0 : 1;
    browser.emit('exit', browser.exitCode, null);
  });
  return browser;
}
