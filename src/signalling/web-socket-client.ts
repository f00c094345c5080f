import { WebSocket } from 'ws';
import { WebSocketClientLog } from '../base/log/logger';
import { readNetworkInterfaces } from '../shell/tools/network-interfaces';
import { ConnectStatus, WSProtocol } from './protocol';

const SOCKET_OPTIONS = {
  /** Milliseconds that the server has to answer when the socket is closed. */
  closeTimeout: 3000,
  perMessageDeflate: false,
};

/** Also true if the system can't tell. */
function isOwnAddress(address: string | undefined): boolean {
  const interfaces = readNetworkInterfaces();
  if (!interfaces) return true;
  return Object.values(interfaces).some(addresses => addresses?.some(entry => entry.address === address));
}

/** One socket to the class server. */
export class WebSocketClient {
  onConnected: () => void = () => {};
  onClose: () => void = () => {};
  onScsData: (event: { data: string }) => void = () => {};
  /** `code`: the system's, such as "ENOTFOUND". */
  onScsError: (code?: string) => void = () => {};
  private socket: WebSocket | undefined;
  /** The computer's address in the network that the socket was opened in. */
  private ownAddress: string | undefined;

  constructor(private readonly addresses: { wsUrl: string; wssUrl: string }) {}

  get readyState(): ConnectStatus {
    return this.socket?.readyState ?? ConnectStatus.CLOSED;
  }

  /**
   * Whether the computer has left the network that the socket was opened in. The socket doesn't notice: it would stay
   * open, and receive nothing.
   */
  get hasNetworkChanged(): boolean {
    return this.ownAddress !== undefined && !isOwnAddress(this.ownAddress);
  }

  /** Throws if the address is invalid. */
  connect(protocol: WSProtocol): void {
    const address = protocol === WSProtocol.WSS ? this.addresses.wssUrl : this.addresses.wsUrl;
    WebSocketClientLog.info('创建连接: ', address);
    const socket = new WebSocket(address, 'push', SOCKET_OPTIONS);
    socket.on('upgrade', ({ socket: { localAddress } }) => {
      if (isOwnAddress(localAddress)) this.ownAddress = localAddress;
    });
    socket.on('open', () => this.onConnected());
    socket.on('close', (code, reason) => {
      WebSocketClientLog.info(`长链接断开: code: ${code} reason: ${reason}`);
      this.onClose();
    });
    socket.on('message', content => {
      const data = String(content);
      WebSocketClientLog.debug('收到消息: ', data);
      try {
        this.onScsData({ data });
      } catch (error) {
        // Uncaught, it would leave the socket open, but nothing would arrive any more.
        WebSocketClientLog.error('消息处理异常: ', error);
      }
    });
    socket.on('error', (error: NodeJS.ErrnoException) => {
      WebSocketClientLog.error('长链接异常: ', error.message);
      this.onScsError(error.code);
    });
    this.socket = socket;
  }

  disConnect(): void {
    this.socket?.close();
    this.socket = undefined;
  }

  sendMessage(message: string | object): void {
    const text = typeof message === 'string' ? message : JSON.stringify(message);
    if (text === '') {
      WebSocketClientLog.error('无效的消息');
    } else if (this.readyState !== ConnectStatus.OPEN) {
      WebSocketClientLog.error('长链接状态异常, 当前状态: ', this.readyState);
    } else {
      WebSocketClientLog.debug('发送消息: ', text);
      this.socket?.send(text);
    }
  }
}
