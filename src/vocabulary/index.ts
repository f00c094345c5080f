export * from './channels';
export * from './lifecycle';
export * from './stored-keys';
export * from './switches';
export type { ValueOf } from './table';
