/*
 * Runs the search server in a worker with its own `AppDatabase`.
 */
import { serve } from '../channel/serve';
import { AppDatabase } from '../worker/app-database';
import { createSearchServer } from './search-operations';

serve(self, createSearchServer(new AppDatabase()));
