import * as tls from 'node:tls';
import { Worker } from 'node:worker_threads';
import { eLogger } from '../configuration/logger';

/** Newer than the oldest Node on which the program runs. */
interface CertificateStores {
  getCACertificates?: (store: 'default' | 'system') => string[];
  setDefaultCACertificates?: (certificates: string[]) => void;
}

const READ = `require('node:worker_threads').parentPort.postMessage(require('node:tls').getCACertificates('system'))`;

/**
 * A company's own certificates lie with the system, where Node does not look by itself. It reads them on another thread,
 * since that can take ten seconds on a Mac.
 */
export function trustSystemCertificates(): void {
  const { getCACertificates, setDefaultCACertificates } = tls as CertificateStores;
  if (!getCACertificates || !setDefaultCACertificates) return;
  const reader = new Worker(READ, { eval: true });
  reader.unref();
  reader.on('message', (found: string[]) => setDefaultCACertificates([...getCACertificates('default'), ...found]));
  reader.on('error', (error) => eLogger.warn("The system's certificates could not be read", error));
}
