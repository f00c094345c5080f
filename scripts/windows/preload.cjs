/** Every Node under Wine loads this first. It works around gaps in Wine, and uses the browser of Linux. */
const children = require('node:child_process');
const { EventEmitter } = require('node:events');
const module_ = require('node:module');
const net = require('node:net');

// Under Wine a connection with keep-alive fails.
net.Socket.prototype.setKeepAlive = function () {
  return this;
};

/** The last byte that is received if the browser has ended normally. */
const NORMAL_END = 1;

/** On a busy computer Wine sometimes fails to start a program, without naming a reason. */
function tryTwice(start) {
  const startWithRetry = (...args) => {
    try {
      return start(...args);
    } catch (error) {
      if (error.code !== 'UNKNOWN') throw error;
      return start(...args);
    }
  };
  // `execFile` has a property for `promisify`.
  return Object.defineProperties(startWithRetry, Object.getOwnPropertyDescriptors(start));
}

const spawn = tryTwice(children.spawn);
children.fork = tryTwice(children.fork);
children.execFile = tryTwice(children.execFile);
children.spawn = (program, args, options) =>
  Array.isArray(args) && args.includes('--remote-debugging-pipe')
    ? borrowBrowser(args)
    : spawn(program, args, options);
module_.syncBuiltinESMExports();

/** Returns an object that looks to the client like a browser's process. The browser itself runs on Linux. */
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
    browser.exitCode = lastByte === NORMAL_END ? 0 : 1;
    browser.emit('exit', browser.exitCode, null);
  });
  return browser;
}
